const mentionKinds = [
  'image',
  'file',
  'folder',
  'pasted',
  'skill',
  'plugin',
  'mcp-server',
  'tool',
  'agent',
  'task',
  'knowledge-base',
  'browser-tab',
  'profile-ref',
  'quote',
  'diff',
  'file-selection',
] as const;

type MentionKind = (typeof mentionKinds)[number];

/**
 * A reference embedded in text as "@[kind:body]", which survives storage, editing and copying. The first "]"
 * ends it, so a body cannot contain one.
 */
export interface MentionToken {
  kind: MentionKind;
  body: string;
  /** The token's range in the text, including its brackets. */
  start: number;
  end: number;
}

const mentionStart = new RegExp(`@\\[(${mentionKinds.join('|')}):`, 'g');

export function findMentionTokens(text: string): MentionToken[] {
  const tokens: MentionToken[] = [];
  let end = 0;
  for (const { 0: mark, 1: kind, index: start } of text.matchAll(mentionStart)) {
    if (start < end) continue;
    const bodyStart = start + mark.length;
    end = text.indexOf(']', bodyStart) + 1;
    // Only here can a text end that repeats the mark.
    if (end === 0) break;
    tokens.push({ kind: kind as MentionKind, body: text.slice(bodyStart, end - 1), start, end });
  }
  return tokens;
}

/** Returns the paths in the file mentions of a text. An external file lies outside the task's folder. */
export function listMentionedFiles(text: string): { isExternal: boolean; path: string }[] {
  return findMentionTokens(text).flatMap(({ kind, body }) => {
    const [, place, path = ''] = /^(local|external):(.+)$/.exec(body) ?? [];
    return kind === 'file' && place ? { isExternal: place === 'external', path } : [];
  });
}

/** Maps the plain text and the mention tokens of a text, in order. */
export function mapMentionTokens<Result>(
  text: string,
  ofWords: (words: string) => Result,
  ofToken: (token: MentionToken, source: string) => Result,
): Result[] {
  const results: Result[] = [];
  let position = 0;
  for (const token of findMentionTokens(text)) {
    if (token.start > position) results.push(ofWords(text.slice(position, token.start)));
    results.push(ofToken(token, text.slice(token.start, token.end)));
    position = token.end;
  }
  if (position < text.length) results.push(ofWords(text.slice(position)));
  return results;
}

/** Returns the displayed form of a mention token. */
export function labelOfToken(token: Pick<MentionToken, 'kind' | 'body'>): string {
  return `@${nameInToken(token) ?? token.body}`;
}

function nameInToken({ kind, body }: Pick<MentionToken, 'kind' | 'body'>): string | undefined {
  if (kind === 'file' || kind === 'folder') return body.split(/[/\\:]/).findLast(Boolean);
  if (kind === 'skill') return body.split('#')[0]?.replace(/^host:/, '');
  if (kind === 'profile-ref') return decodePercent(body.slice(body.indexOf(':') + 1));
  const name = body.slice(body.lastIndexOf(':') + 1);
  return kind === 'browser-tab' ? decodePercent(name) : name;
}

const PLUGIN_SKILL_SUFFIX = '#plugin-skill:';
const pluginSkillId = /^plugin:\S+\/skill\/[^\s/]+$/;
const maxPluginSkillIdLength = 512;

/** The body of a "skill" token: the skill's runtime name and, for a plugin's skill, its id. */
interface SkillMentionReference {
  runtimeName: string;
  pluginSkillId?: string;
}

export function serializeSkillMentionReference(reference: SkillMentionReference): string {
  if (reference.pluginSkillId === undefined) return reference.runtimeName;
  return reference.runtimeName + PLUGIN_SKILL_SUFFIX + encodeURIComponent(reference.pluginSkillId);
}

export function parseSkillMentionReference(body: string): SkillMentionReference {
  const text = body.trim();
  const [runtimeName, encodedId, ...rest] = text.split(PLUGIN_SKILL_SUFFIX);
  if (!runtimeName || encodedId === undefined || rest.length > 0) return { runtimeName: text };
  const id = decodePercent(encodedId);
  const isId = id !== undefined && id.length <= maxPluginSkillIdLength && pluginSkillId.test(id);
  return isId ? { runtimeName, pluginSkillId: id } : { runtimeName: text };
}

export function decodePercent(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}
