import { findMentionTokens, parseSkillMentionReference } from './mention-tokens.ts';

/** The skills, plugins and connectors that a text mentions. */
export interface RuntimeMentions {
  pluginFolderNames: string[];
  skillNames: string[];
  mcpServerNames: string[];
}

/** The skills, plugins and tools that a running turn has. */
export interface RuntimeOffer {
  pluginFolderNames: readonly string[];
  skillNames: readonly string[];
  currentMcpToolNames: readonly string[];
  /** Returns whether a command-line connector is available, or undefined if the server is not one. */
  resolveHostCliMention?: (serverName: string) => boolean | undefined;
}

export interface MissingCapability {
  kind: 'plugin' | 'skill' | 'mcp-server';
  name: string;
}

/** The workspace's command-line connector, which agents get as a skill. */
const workspaceCliServer = 'kpw';

export function extractStructuredSteerRuntimeMentions(
  text: string,
  workspaceCliSkillName = () => workspaceCliServer,
): RuntimeMentions {
  const plugins = new Set<string>();
  const skills = new Set<string>();
  const servers = new Set<string>();
  for (const { kind, body } of findMentionTokens(text)) {
    if (kind === 'skill') skills.add(parseSkillMentionReference(body).runtimeName);
    if (kind === 'plugin') plugins.add(withoutLabel(body));
    if (kind !== 'mcp-server') continue;
    const server = withoutLabel(body);
    if (server === workspaceCliServer) skills.add(workspaceCliSkillName());
    else servers.add(server);
  }
  return {
    pluginFolderNames: [...plugins],
    skillNames: [...skills],
    mcpServerNames: [...servers],
  };
}

/** Returns the first mentioned capability that the running turn lacks. Such a message needs its own turn. */
export function findMissingSteerRuntimeCapability(
  mentions: RuntimeMentions,
  offer: RuntimeOffer,
  isMcpServerAvailable: (serverName: string, toolNames: readonly string[]) => boolean,
): MissingCapability | undefined {
  const missing = (
    kind: MissingCapability['kind'],
    names: readonly string[],
    isOffered: (name: string) => boolean,
  ): MissingCapability | undefined => {
    const name = names.find((candidate) => !isOffered(candidate));
    return name === undefined ? undefined : { kind, name };
  };
  return (
    missing('plugin', mentions.pluginFolderNames, (name) =>
      offer.pluginFolderNames.includes(name),
    ) ??
    missing('skill', mentions.skillNames, (name) => offer.skillNames.includes(name)) ??
    missing(
      'mcp-server',
      mentions.mcpServerNames,
      (name) =>
        offer.resolveHostCliMention?.(name) ??
        isMcpServerAvailable(name, offer.currentMcpToolNames),
    )
  );
}

/** Removes the label, which follows the last colon. */
function withoutLabel(body: string): string {
  const end = body.lastIndexOf(':');
  return end < 0 ? body : body.slice(0, end);
}
