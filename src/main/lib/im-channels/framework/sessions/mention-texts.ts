import { t } from '#main/lib/desktop/language.ts';
import {
  findMentionTokens,
  type MentionToken,
  parseSkillMentionReference,
} from '#shared/messages/mention-tokens.ts';

const filePath = /^(?:local|external):(.+)$/s;

/** Replaces the references in a prompt by what people can read, for messages that are shown in a chat platform. */
export function beautifyMentionsForIm(text: string): string {
  let result = '';
  let position = 0;
  for (const token of findMentionTokens(text)) {
    result += text.slice(position, token.start);
    result += describe(token) ?? text.slice(token.start, token.end);
    position = token.end;
  }
  return (result + text.slice(position)).replaceAll(/\s+/g, ' ').trim();
}

function describe({ kind, body }: MentionToken): string | undefined {
  switch (kind) {
    case 'file':
    case 'folder': {
      const [, path] = filePath.exec(body) ?? [];
      return path && `${kind === 'file' ? '📄' : '📁'} ${afterLast(path, '/')}`;
    }
    case 'quote':
      return t('channels.bridge.quote');
    case 'diff':
      return t('channels.bridge.diff');
    case 'pasted':
      return t('channels.bridge.pasted');
    case 'skill':
      return body && `⚡ ${parseSkillMentionReference(body).runtimeName}`;
    case 'plugin':
      return body && `🧩 ${afterLast(body, ':')}`;
    case 'agent':
      return body && `🤖 ${body}`;
    case 'tool':
      return body && `🔧 ${body}`;
    case 'task': {
      const [, name] = /^[^:]+:(.+)$/s.exec(body) ?? [];
      return name && `📋 ${name}`;
    }
    case 'image':
    case 'mcp-server':
    case 'knowledge-base':
    case 'browser-tab':
    case 'profile-ref':
    case 'file-selection':
      return undefined;
  }
}

/** Returns what follows the last separator, or the whole text if nothing does. */
function afterLast(text: string, separator: string): string {
  return text.slice(text.lastIndexOf(separator) + 1) || text;
}
