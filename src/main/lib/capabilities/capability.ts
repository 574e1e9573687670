import type { TextKey } from '#shared/locale/translate.ts';
import type { ActionConfirmations } from './action-confirmation.ts';

/** The actions that agents may ask for. A capability lists those that it supports. */
export type CapabilityAction =
  | 'query'
  | 'open'
  | 'enable'
  | 'disable'
  | 'install'
  | 'uninstall'
  | 'connect'
  | 'disconnect'
  | 'execute'
  | 'add'
  | 'remove'
  | 'update';

/** Names the conversation that makes a call. */
export interface CallerContext {
  /** The task's id. */
  sourceChatId: string;
  subChatId: string;
}

export interface CapabilityRequest {
  action: string;
  params?: Record<string, unknown>;
  /** The values of the key pattern's parameters. */
  pathParams: Record<string, string>;
  requestContext: CallerContext;
  /** Aborted when the agent's tool call ends early. */
  signal: AbortSignal;
}

export interface CapabilityResult {
  success: boolean;
  data?: unknown;
  /** Shown on success. */
  message?: string;
  /** Set on failure. */
  error?: string;
  deeplink?: string;
}

export type BreadcrumbSegment =
  | { type: 'i18n'; key: TextKey }
  /** Takes the label from the key pattern's parameter of this name. */
  | { type: 'param'; name: string };

/** Where a capability is found in the user interface. */
export interface CapabilityNavigation {
  type: 'settings_tab' | 'main_view' | 'dialog' | 'none';
  settingsTab?: string;
  mainView?: string;
  /** Written with the scheme `dovri-work`, which is replaced by that of the running build. */
  deeplink?: string;
  breadcrumb?: readonly BreadcrumbSegment[];
}

/** One thing that agents can read or change. */
export interface CapabilityDescriptor {
  /**
   * The key, such as `nuvikwork.tasks.{chatId}`. A last parameter matches the rest of the key, including dots. A
   * pattern without parameters wins over one with them.
   */
  pattern: string;
  kind: string;
  supportedActions: readonly CapabilityAction[];
  title: TextKey;
  description: TextKey;
  /** Tells agents which parameters the actions take. The user does not see it. */
  agentHint?: string;
  /** Returns the name by which the user knows an object whose key holds only an id. Approvals show it. */
  findName?: (pathParams: Record<string, string>) => string | undefined;
  /** The feature that owns the capability. */
  owner: string;
  domain: 'resources' | 'settings';
  /** The action "open" asks the user, opens this place, and only then calls the handler. */
  navigation?: CapabilityNavigation;
  /** Passed on to the result view. */
  displayHint?: Record<string, unknown>;
  visibility: { agentVisible: boolean; experimental?: boolean };
  docs: { examples: readonly { action: CapabilityAction; description: string }[] };
  /**
   * The actions that run without an approval in the conversation, because they are harmless or because their handler
   * asks the user. "query" and "open" never need one.
   */
  unaskedActions?: readonly CapabilityAction[];
  /** Returns whether a call only goes on with what the user has approved before, so that it needs no approval. */
  isFollowUp?: (params: Record<string, unknown>) => boolean;
  runtime: {
    /** It is called only with supported actions. A rejection becomes a failed result with the error's message. */
    handle: (request: CapabilityRequest) => Promise<CapabilityResult> | CapabilityResult;
  };
}

/** Adds capabilities. Throws if the pattern is taken. */
export interface CapabilityRegistrar {
  register(descriptor: CapabilityDescriptor): void;
}

/** What a family of capabilities gets from the connector. */
export interface CapabilityContext extends CapabilityRegistrar {
  readonly confirmations: ActionConfirmations;
}

export interface CapabilityProvider {
  register(context: CapabilityContext): void;
}

export function succeed(message?: string, data?: unknown): CapabilityResult {
  return {
    success: true,
    ...(data !== undefined && { data }),
    ...(message !== undefined && { message }),
  };
}

export function fail(error: string): CapabilityResult {
  return { success: false, error };
}

export function unsupportedAction(action: string): CapabilityResult {
  return fail(`Unsupported action: ${action}`);
}
