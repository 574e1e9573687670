import { isSameSession, type SessionReference } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { capabilityError, type ViewMountRecord } from './view-mount-records.ts';
import type { NkappViewMountRegistry } from './view-mounts.ts';

type Check = () => void;

/** A conversation of the user that a view works beside. */
export interface NativeViewSource {
  readonly chatId: string;
  readonly subChatId: string;
  readonly kind: SessionReference['kind'];
  readonly assertCurrent: Check;
}

/** A session as its owner knows it. The last fields say whose session of an application's agent it is. */
export interface BoundSession extends SessionReference {
  readonly appId?: string;
  readonly agentSource?: string;
  readonly agentId?: string;
}

export interface SessionHostBinding {
  readonly reference: BoundSession;
  readonly target: { readonly chatId: string; readonly subChatId: string };
}

interface ActiveSession {
  readonly viewInstanceId: string;
  readonly session: SessionReference | null;
  readonly revision: number;
}

/** The sessions of applications' agents. */
export interface AgentSessionViews {
  readonly isReady: boolean;
  listActiveSessions: (appId: string) => readonly ActiveSession[];
  isDeskSessionOf: (appId: string, sessionId: string) => boolean;
  isDockSessionOf: (appId: string, sessionId: string) => boolean;
}

interface Deps {
  registry: Pick<NkappViewMountRegistry, 'get' | 'subscribeLifecycle'>;
  /** Returns the conversation in which a session runs. `mustBeActive` refuses one that has ended. */
  findSessionBinding: (sessionId: string, mustBeActive: boolean) => SessionHostBinding | undefined;
  findNativeSource: (subChatId: string) => NativeViewSource | undefined;
  agents: AgentSessionViews;
}

/** The conversation that a file belongs to before its first message is sent. */
export interface DraftViewSource {
  readonly chatId: string;
  readonly subChatId: string;
  readonly assertCurrent: Check;
  readonly isRecovering: () => boolean;
  readonly waitForCurrent: (signal?: AbortSignal) => Promise<void>;
  readonly assertDraftCurrent: Check;
}

interface DraftBinding {
  readonly appId: string;
  readonly windowId: number;
  readonly lifetime: AbortSignal;
  readonly source: DraftViewSource;
}

export interface CapturedNativeView {
  readonly containerId: string;
  readonly draftId?: string;
  readonly source?: Pick<NativeViewSource, 'chatId' | 'subChatId' | 'kind'>;
  readonly assertCurrent: Check;
}

const noCheck: Check = () => undefined;
const revoked = (message: string) => capabilityError('CAPABILITY_REVOKED', message);

/** Ties views to the user's conversations. */
export class NativeViews {
  readonly #deps: Deps;
  readonly #drafts = new Map<string, DraftBinding>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns which conversation a mounted view works beside, if any. */
  captureNativeMountedView(
    { container, context }: Pick<ViewMountRecord, 'container' | 'context'>,
    mustBeActive: boolean,
  ): CapturedNativeView {
    const draft = this.#drafts.get(context.viewInstanceId);
    if (draft) {
      const { chatId, subChatId, assertDraftCurrent } = draft.source;
      assertDraftCurrent();
      if (container.kind !== 'application' || context.session) {
        throw revoked('Draft View cannot claim a Runtime Session');
      }
      return {
        containerId: container.id,
        draftId: subChatId,
        source: { chatId, subChatId, kind: 'native' },
        assertCurrent: assertDraftCurrent,
      };
    }
    if (container.kind === 'application') {
      return { containerId: container.id, assertCurrent: noCheck };
    }
    const { sessionId, kind } = container.session;
    const { source, session, assertCurrent } = this.requireNativeViewSource(
      sessionId,
      mustBeActive,
    );
    if (session.kind !== kind) throw revoked('The View Session ownership changed');
    const { chatId, subChatId } = source;
    return {
      containerId: subChatId,
      source: { chatId, subChatId, kind: source.kind },
      assertCurrent,
    };
  }

  /** Returns the conversation in which a session runs. The check throws once either is another one. */
  requireNativeViewSource(
    sessionId: string,
    mustBeActive: boolean,
  ): { source: NativeViewSource; session: SessionReference; assertCurrent: Check } {
    const read = () => {
      const binding = this.#deps.findSessionBinding(sessionId, mustBeActive);
      if (binding) return binding;
      throw revoked('The Host Session has changed');
    };
    const { reference, target } = read();
    const source = this.#deps.findNativeSource(target.subChatId);
    const isSame =
      source?.chatId === target.chatId &&
      source.subChatId === target.subChatId &&
      source.kind === reference.kind;
    if (!source || !isSame) throw revoked('The Host Session has changed');
    const assertCurrent = (): void => {
      const current = read();
      assertViewReference(reference, current.reference);
      const isSameTarget =
        current.target.chatId === target.chatId && current.target.subChatId === target.subChatId;
      if (!isSameTarget) throw revoked('The Host Session has changed');
      source.assertCurrent();
    };
    const session = Object.freeze({ kind: reference.kind, sessionId: reference.sessionId });
    return { source, session, assertCurrent };
  }

  /** Lets a file view work beside a conversation that has no message yet. */
  bindNativeFileViewDraft(
    scope: AppScope,
    mountId: string,
    { windowId, source }: Pick<DraftBinding, 'windowId' | 'source'>,
    check: Check,
  ): DraftBinding {
    const { container, context } = this.#deps.registry.get(scope, mountId);
    const isReserved =
      container.kind === 'application' && !context.session && !this.#drafts.has(mountId);
    if (!isReserved) throw new Error('Invalid reserved draft file mount');
    source.assertDraftCurrent();
    check();
    const lifetime = new AbortController();
    const binding = { appId: scope.appId, windowId, lifetime: lifetime.signal, source };
    this.#drafts.set(mountId, binding);
    const stop: Dispose = this.#deps.registry.subscribeLifecycle((event) => {
      if (event.kind !== 'removed' || event.mountId !== mountId) return;
      stop();
      if (this.#drafts.get(mountId) === binding) this.#drafts.delete(mountId);
      lifetime.abort(revoked('File draft mount was removed'));
    });
    return binding;
  }

  /** Returns the session that the user has chosen in a view of an application's agent. */
  readPresentedSessionSelection(
    appId: string,
    viewInstanceId: string,
  ): { session: SessionReference; revision: number } | undefined {
    const { agents } = this.#deps;
    if (!agents.isReady) {
      throw capabilityError('RUNTIME_UNAVAILABLE', 'Agent Session runtime is not ready');
    }
    const active = agents
      .listActiveSessions(appId)
      .find((candidate) => candidate.viewInstanceId === viewInstanceId);
    if (!active?.session) return undefined;
    const { kind, sessionId } = active.session;
    if (kind === 'desk' && !agents.isDeskSessionOf(appId, sessionId)) {
      throw revoked('Desk Session owner changed');
    }
    if (kind !== 'desk' && !agents.isDockSessionOf(appId, sessionId)) {
      throw revoked('Agent Dock Session owner changed');
    }
    return { session: { kind, sessionId }, revision: active.revision };
  }
}

/** Throws unless both name the same session, and for a session of an application's agent also the same agent. */
export function assertViewReference(expected: BoundSession, actual: BoundSession): void {
  const isSameAgent =
    expected.kind !== 'agentDock' ||
    (expected.appId === actual.appId &&
      expected.agentSource === actual.agentSource &&
      (expected.agentSource !== 'app' || expected.agentId === actual.agentId));
  if (isSameSession(expected, actual) && isSameAgent) return;
  throw revoked('The Host Session has changed');
}
