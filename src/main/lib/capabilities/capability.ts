import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { TextKey } from '#shared/locale/translate.ts';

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

/** A change that an agent has asked for. */
export type ChangeRequest = Pick<CapabilityRequest, 'action' | 'params' | 'pathParams'>;

/** What the user sees of a change before they approve it, as far as the call itself does not say it. */
export interface ChangeDescription extends Partial<
  Pick<ApprovalDescription, 'title' | 'subject' | 'details' | 'summary'>
> {
  /** The name by which the user knows what changes. */
  name?: string;
  /** Replaces the parameters of the call, so that its handler can make sure to change what the user has seen. */
  params?: Record<string, unknown>;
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
  /**
   * Says what an approval shows if the key and the parameters alone do not tell the user what would happen. It may reject,
   * which spares the user a question about an impossible change.
   */
  describeChange?: (request: ChangeRequest) => Promise<ChangeDescription> | ChangeDescription;
  /** The feature that owns the capability. */
  owner: string;
  domain: 'resources' | 'settings';
  /** The action "open" opens this place before it calls the handler. */
  navigation?: CapabilityNavigation;
  /** Passed on to the result view. */
  displayHint?: Record<string, unknown>;
  visibility: { agentVisible: boolean; experimental?: boolean };
  docs: { examples: readonly { action: CapabilityAction; description: string }[] };
  /** The harmless actions, which run without an approval. "query" never needs one. */
  unaskedActions?: readonly CapabilityAction[];
  /** Returns whether a call is harmless, or only goes on with what the user has approved before. */
  isUnasked?: (params: Record<string, unknown>) => boolean;
  runtime: {
    /** It is called only with supported actions. A rejection becomes a failed result with the error's message. */
    handle: (request: CapabilityRequest) => Promise<CapabilityResult> | CapabilityResult;
  };
}

/** What a family of capabilities gets from the connector. */
export interface CapabilityContext {
  /** Adds a capability. Throws if the pattern is taken. */
  register(descriptor: CapabilityDescriptor): void;
}

/** Returns whether the user has to approve a call. One that is not supported is refused without troubling them. */
export function needsApproval(
  { supportedActions, unaskedActions = [], isUnasked, navigation }: CapabilityDescriptor,
  { action, params = {} }: Pick<CapabilityRequest, 'action' | 'params'>,
): boolean {
  const isKnown = (known: CapabilityAction): boolean => known === action;
  if (action === 'query' || !supportedActions.some(isKnown) || unaskedActions.some(isKnown)) {
    return false;
  }
  if (action === 'open') return navigation !== undefined && navigation.type !== 'none';
  return !isUnasked?.(params);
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
