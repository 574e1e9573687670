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
  'browser-tab',
  'quote',
  'diff',
  'file-selection',
] as const;

type MentionKind = (typeof mentionKinds)[number];

/**
 * A reference to something outside a text, written into the text itself as "@[kind:body]". It survives
 * storage, editing and copying. The first "]" ends it, so no body holds one.
 */
export interface MentionToken {
  kind: MentionKind;
  body: string;
  /** Where it stands in the text, brackets included. */
  start: number;
  end: number;
}

const mentionToken = new RegExp(`@\\[(${mentionKinds.join('|')}):([^\\]]*)\\]`, 'g');

export function findMentionTokens(text: string): MentionToken[] {
  return Array.from(text.matchAll(mentionToken), (match) => ({
    kind: match[1] as MentionKind,
    body: match[2] ?? '',
    start: match.index,
    end: match.index + match[0].length,
  }));
}

const PLUGIN_SKILL_SUFFIX = '#plugin-skill:';
const pluginSkillId = /^plugin:\S+\/skill\/[^\s/]+$/;
const maxPluginSkillIdLength = 512;

/** The body of a "skill" token: the name under which the agent knows the skill, and its plugin's id for it. */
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
