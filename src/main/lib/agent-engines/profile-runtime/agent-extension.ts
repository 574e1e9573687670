import { AppProfile } from '#shared/profile/app-profile.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { createExtensionPoint } from '#shared/profile/extension-point.ts';

export interface ProfileTurnContext {
  chatId: string;
  subChatId: string;
  /** The id of the user message that started the turn. */
  sourceTurnId: string;
}

export interface ReferenceMention {
  kind: string;
  name: string;
}

export interface ResolvedReference {
  label: string;
  content: string;
}

/** What a product profile adds to every turn. A scope is the extension's own state for one turn. */
export interface ProfileAgentExtension {
  id: string;
  referenceMentionKinds?: readonly string[];
  /** Names the extension's tools of the built-in MCP server, without the server's prefix. */
  toolNames?: readonly string[];
  createScope?(context: ProfileTurnContext): unknown;
  isScopeActive?(scope: unknown, context: ProfileTurnContext): boolean | Promise<boolean>;
  resolveReference?(
    mention: ReferenceMention,
    context: ProfileTurnContext,
    scope: unknown,
  ): Promise<ResolvedReference | undefined>;
  /** Returns whether the agent may read a file without asking, given by its real path. Guests always have to ask. */
  canReadFile?(file: string, context: Pick<ProfileTurnContext, 'chatId' | 'subChatId'>): boolean;
  readAdditionalDirectories?(
    context: ProfileTurnContext,
    scope: unknown,
  ): Promise<readonly string[]>;
  /** Returns what the model must be told again after a compaction. */
  buildReminder?(context: ProfileTurnContext, scope: unknown): Promise<string | undefined>;
}

/** Lets a profile choose its set of extensions. */
export const agentExtensions = createExtensionPoint<readonly ProfileAgentExtension[]>(
  {
    key: 'agent.extensions',
    configPath: 'agent.policy.extensions',
    strategies: { baseline: [] },
    defaultId: 'baseline',
  },
  AppProfile,
);

const registered = new Set<ProfileAgentExtension>();

/** Adds an extension of a feature to those of the profile, until disposed. */
export function registerAgentExtension(extension: ProfileAgentExtension): Dispose {
  registered.add(extension);
  return () => void registered.delete(extension);
}

export function listAgentExtensions(): readonly ProfileAgentExtension[] {
  return [...agentExtensions.resolve(), ...registered];
}
