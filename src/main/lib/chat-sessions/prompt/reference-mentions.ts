import {
  decodePercent,
  findMentionTokens,
  mapMentionTokens,
} from '#shared/messages/mention-tokens.ts';
import { neutralizeHostTags, taggedBlock } from './host-tags.ts';

/** Names something that the product profile offers, such as a template. */
interface ProfileReference {
  kind: string;
  name: string;
}

/** Takes the references out of the text, and adds what the model reads for each of them at its end. */
export async function expandProfileReferences(
  text: string,
  resolve: Parameters<typeof resolveProfileReferenceBlock>[2],
): Promise<string> {
  const seen = new Set<string>();
  const blocks = [stripProfileReferenceMentions(text)];
  for (const { start, end } of findMentionTokens(text)) {
    const reference = decodeProfileReferenceMentionToken(text.slice(start, end));
    const block = reference && (await resolveProfileReferenceBlock(reference, seen, resolve));
    if (block) blocks.push(block);
  }
  return blocks.join('\n\n');
}

/** Removes every "@[profile-ref:kind:name]" token that decodes. Other text stays as it is. */
export function stripProfileReferenceMentions(text: string): string {
  const keepOthers = (_token: unknown, source: string): string =>
    decodeProfileReferenceMentionToken(source) ? '' : source;
  return mapMentionTokens(text, (words) => words, keepOthers).join('');
}

export function decodeProfileReferenceMentionToken(token: string): ProfileReference | undefined {
  const fields = /^@\[profile-ref:([^:\]]+):([^:\]]+)\]$/.exec(token)?.slice(1) ?? [];
  const [kind, name] = fields.map(decodePercent);
  return kind && name ? { kind, name } : undefined;
}

/** Returns what the model reads for a reference, or null if the same prompt has already named it. */
export async function resolveProfileReferenceBlock(
  reference: ProfileReference,
  seen: Set<string>,
  resolve?: (
    reference: ProfileReference,
  ) => Promise<{ label: string; content: string } | undefined>,
): Promise<string | null> {
  const { kind, name } = reference;
  const key = JSON.stringify([kind, name]);
  if (seen.has(key)) return null;
  seen.add(key);
  const found = await resolve?.(reference).catch(() => undefined);
  if (found) {
    return taggedBlock(
      'selected-profile-reference',
      { kind, name, label: found.label },
      found.content,
    );
  }
  const quoted = neutralizeHostTags(JSON.stringify(name));
  return `The user selected a reference ${quoted} that is unavailable (deleted or not accessible). Tell the user; do not substitute another reference or claim to have used it.`;
}
