import { randomUUID } from 'node:crypto';
import { canonicalJsonDigest, sha256Hex } from '#main/lib/system/digest.ts';
import type { HookOutput } from '#platform/agent-sdk/hooks.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { PROFILE_CLIENT_HOOK_EVENTS, ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import {
  callProfileHook,
  type HookConnection,
  type ProfileHookHandler,
} from './call-profile-hook.ts';
import { isNetworkFailure } from './network-failure.ts';
import { readPackageSnapshot, writePackageSnapshot } from './package-snapshot.ts';
import { assertNotBlocked } from './profile-hooks.ts';

export type ClientHookEvent = (typeof PROFILE_CLIENT_HOOK_EVENTS)[number];

interface Deps extends HookConnection {
  hooks: () => ProfileHttpHooks;
  /** Returns whether the profile's strategy enables client approvals. */
  isEnabled: () => boolean;
  getProfileGeneration: () => number;
  log: CategoryLogger;
}

/** Correlates the log lines of one approval. */
interface ApprovalTrace {
  event: ClientHookEvent;
  approvalId: string;
}

/** Writes the approved package into the destination directory. */
export type ApprovedPackageInstaller = (destination: string) => Promise<void>;

/** Packages from a market or from the organisation have been reviewed already, so they are not listed. */
const packageApprovalSources = ['manual_config'];

/** Asks the organisation's hooks to approve prompts, connectors and packages before they take effect. */
export class ClientApprovals {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  hasClientApproval(event: ClientHookEvent, trace?: ApprovalTrace): boolean {
    const { isEnabled, getProfileGeneration, log } = this.#deps;
    const hasHandlers = this.#handlersOf(event).length > 0;
    const enabled = isEnabled() && hasHandlers;
    if (trace) {
      const reason = enabled ? 'configured' : hasHandlers ? 'strategy_disabled' : 'no_handlers';
      const profileGeneration = getProfileGeneration();
      log.info('Client Hook policy evaluated', { ...trace, profileGeneration, enabled, reason });
    }
    return enabled;
  }

  /**
   * Asks every handler in turn and returns the request with their changes. Throws `CLIENT_APPROVAL_REFUSED`, or
   * `CLIENT_APPROVAL_UNREACHABLE` on a network failure.
   */
  async requestClientApproval(
    event: ClientHookEvent,
    request: Record<string, unknown>,
    signal: AbortSignal = new AbortController().signal,
  ): Promise<Record<string, unknown>> {
    let approved = request;
    for (const handler of this.#handlersOf(event)) {
      const output = await this.#ask(handler, { hook_event_name: event, ...approved }, signal);
      assertNotBlocked(output, 'CLIENT_APPROVAL_REFUSED');
      approved = { ...approved, ...output.hookSpecificOutput?.updatedInput };
    }
    return approved;
  }

  /** Returns the approved text of a prompt. */
  async approvePrompt(message: { userMessageId: string; prompt: string }): Promise<string> {
    const event = 'PreUserPromptSubmit';
    if (!this.hasClientApproval(event)) return message.prompt;
    const { userMessageId: user_message_id, prompt } = message;
    const approved = await this.requestClientApproval(event, { user_message_id, prompt });
    return typeof approved.prompt === 'string' ? approved.prompt : prompt;
  }

  /** Returns an installer for the approved content, or undefined if the package needs no approval. */
  async approvePackageDirectory(
    event: ClientHookEvent,
    directory: string,
    source: string,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<ApprovedPackageInstaller | undefined> {
    const { log } = this.#deps;
    if (!packageApprovalSources.includes(source)) {
      if (this.hasClientApproval(event)) {
        log.info('Client Hook package approval skipped by source', { event, source });
      }
      return undefined;
    }
    const trace = { event, approvalId: randomUUID() };
    if (!this.hasClientApproval(event, trace)) return undefined;
    const resourceId = sha256Hex(directory).slice(0, 16);
    log.info('Client Hook package preparation started', { ...trace, source, resourceId });
    try {
      const snapshot = await readPackageSnapshot(directory);
      const content_digest = canonicalJsonDigest(snapshot);
      await this.requestClientApproval(
        event,
        { source, content_digest, package: snapshot },
        signal,
      );
      return (destination) => writePackageSnapshot(snapshot, destination);
    } catch (error) {
      const outcome = errorCode(error) ?? 'preparation_error';
      log.warn('Client Hook package preparation stopped', { ...trace, outcome });
      throw error;
    }
  }

  /**
   * Requests approval of a connector that the user has added by hand. `config` is a redacted copy; the digest covers
   * the real one.
   */
  async approveConnector(connector: {
    name: string;
    kind: string;
    source: string;
    config: object;
    /** Names the fields whose values were removed. */
    redactedFields: readonly string[];
    digest: string;
  }): Promise<void> {
    const { log } = this.#deps;
    const event = 'ConnectorAdded';
    const { name, kind, source, config, redactedFields, digest: content_digest } = connector;
    if (source !== 'manual_config' || kind !== 'mcp') {
      if (this.hasClientApproval(event)) {
        log.info('Client Hook connector approval skipped by source', { source, kind });
      }
      return;
    }
    const trace = { event, approvalId: randomUUID() } as const;
    if (!this.hasClientApproval(event, trace)) return;
    log.info('Client Hook connector snapshot ready', {
      ...trace,
      source,
      kind,
      resourceId: sha256Hex(name).slice(0, 16),
      contentDigest: content_digest,
      redactedFieldCount: redactedFields.length,
    });
    const snapshot = { name, kind, config: { ...config, redacted_fields: redactedFields } };
    await this.requestClientApproval(event, { source, content_digest, connector: snapshot });
    log.info('Client Hook connector ready for apply', trace);
  }

  async #ask(
    handler: ProfileHookHandler,
    input: Record<string, unknown> & { hook_event_name: string },
    signal: AbortSignal,
  ): Promise<HookOutput> {
    try {
      return await callProfileHook(this.#deps, handler, input, signal);
    } catch (error) {
      if (!isNetworkFailure(error)) throw error;
      throw new CodedError('CLIENT_APPROVAL_UNREACHABLE', { cause: error });
    }
  }

  #handlersOf(event: ClientHookEvent): ProfileHookHandler[] {
    return (this.#deps.hooks()[event] ?? []).flatMap(({ hooks }) => hooks);
  }
}
