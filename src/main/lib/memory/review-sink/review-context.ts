import { redactSecrets } from '#main/lib/security/vault/redact-secrets.ts';
import type { AwarenessContextSnapshot } from './review-snapshots.ts';

const maxMessageCharacters = 4000;
/** A long turn has hundreds of calls, which alone would fill the context. */
const maxToolSummaries = 50;
const maxContextCharacters = 40_000;

/** Returns the end of the conversation as JSON, without secrets and cut to a size that the auxiliary models take. */
export function describeConversation({ messages }: AwarenessContextSnapshot): string {
  const recent: string[] = [];
  let length = 0;
  for (const message of messages.toReversed()) {
    const text = redactSecrets(message.text.slice(0, maxMessageCharacters));
    const toolSummaries = message.toolSummaries?.slice(-maxToolSummaries).map(redactSecrets);
    const line = JSON.stringify({ ...message, text, toolSummaries });
    length += line.length;
    if (length > maxContextCharacters) break;
    recent.unshift(line);
  }
  return `[${recent.join(',\n')}]`;
}
