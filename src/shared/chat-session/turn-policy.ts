/**
 * What the user has approved beforehand, for work that runs while they are away. "folder" covers changes to files in
 * the task's folder, and commands and web pages that the sandbox confines. "full" is full access for one task.
 */
export type AgreedAccess = 'folder' | 'full';

/** Says who answers a turn's approvals and questions, and how long they may take. */
export interface ApprovalPolicy {
  /** "window": the desktop user. "source": whoever submitted the turn. "none": every request is denied. */
  answeredBy: 'window' | 'source' | 'none';
  /** An unanswered request is denied after this long. Without it, the request waits until the turn ends. */
  timeoutMs?: number;
  /** Calls within this access need no answer. */
  agreedAccess?: AgreedAccess;
  /** The real path of the folder for which the user has agreed. Another one can take its place during the turn. */
  agreedFolder?: string;
}

/**
 * Says who has asked for a turn. "owner" is the signed-in user, in the window or from an account of their own.
 * "guest" is anybody else who writes through a chat platform, "application" an installed application or another
 * program, and "schedule" a task that the owner has set up earlier.
 */
export type TurnRequester = 'owner' | 'guest' | 'application' | 'schedule';

export interface SubAgentDefinition {
  description: string;
  prompt: string;
  tools?: string[];
  disallowedTools?: string[];
  model?: string;
  maxTurns?: number;
}

/**
 * The application that a conversation belongs to. It can read what its agents find out, so whatever the user has kept
 * outside the conversation needs an approval.
 */
export interface ApplicationPolicy {
  appId: string;
  /** The application's own name for the conversation. */
  sessionId: string;
  /** The connector that offers the application's tools. */
  serverName: string;
  /** The application's own agent. Without it, the agent of the host works for the application. */
  agent?: {
    id: string;
    version: string;
    /** Its tools, with the names by which engines call them. They are always listed in full. */
    tools: readonly { upstreamName: string; originalToolName: string; adaptorToolName: string }[];
    /** The skills that only this agent has. */
    skills: readonly { name: string; description: string; file: string }[];
  };
}

/**
 * Everything that shapes the agent for one turn. It is resolved once, before the turn starts, and holds only
 * JSON data, so that two policies can be compared by digest.
 */
export interface TurnPolicy {
  chatType: string;
  /** The agent gets only the tools and the knowledge that are meant for this requester. */
  requester: TurnRequester;
  /** True when the conversation is bound to a chat platform. */
  boundToIm: boolean;
  systemPromptTemplateOverride?: string;
  systemPromptAppend: readonly string[];
  /** Undefined allows every tool that is not in `disallowedTools`. */
  allowedTools?: readonly string[];
  disallowedTools: readonly string[];
  /** Undefined offers every enabled skill. */
  skills?: readonly string[];
  subAgents: Readonly<Record<string, SubAgentDefinition>>;
  /** True if the agent may start no other sub-agents than `subAgents`. */
  exclusiveSubAgents?: boolean;
  /** Identifies the hooks in force. It changes whenever one of them does. */
  hooksRevision: string;
  /** Where shell commands run. */
  executionEnvironment: 'local' | 'sandbox' | 'vm';
  approvals: ApprovalPolicy;
  /** True if the agent remembers what it learned in other tasks. */
  hasMemory?: boolean;
  /**
   * Says who else than the user can tell the agent what to do: the application that owns the conversation, its workbench, the
   * user's personal assistant, or guests. Such a turn never has full access.
   */
  steeredBy?: string;
  /** Unset in the user's own conversations. */
  application?: ApplicationPolicy;
  /** The workbench package whose tools, skills and hooks the agent has. `revision` changes with its files. */
  workbench?: { vadavorId: string; revision?: string };
}

/**
 * Returns whether a guest or an application has asked for the turn or learns what the agent finds out. Whatever the owner
 * keeps outside the conversation needs an approval there.
 */
export function isForOthers({
  requester,
  application,
}: Pick<TurnPolicy, 'requester' | 'application'>): boolean {
  return requester === 'guest' || requester === 'application' || application !== undefined;
}

/** The policy of a desktop turn that no feature has restricted or extended. */
export const DEFAULT_TURN_POLICY: TurnPolicy = {
  chatType: 'task',
  requester: 'owner',
  boundToIm: false,
  systemPromptAppend: [],
  disallowedTools: [],
  subAgents: {},
  hooksRevision: '',
  executionEnvironment: 'local',
  approvals: { answeredBy: 'window' },
};
