import type { ExecutionIdentity } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { AgentCapabilityError, isSameSession, type SessionReference } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { ViewOrigin } from '#shared/apps/views.ts';
import type { SessionHostBindings } from './session-bindings.ts';

interface ComposerInvocation {
  /** The view that asks. */
  readonly viewOrigin?: ViewOrigin;
  readonly assertCurrent: () => void;
}

interface ComposerTarget extends ExecutionIdentity {
  readonly appId: string;
  readonly sessionKind: SessionReference['kind'];
  readonly sessionId: string;
}

interface OpenWindow {
  readonly webContentsId: number;
  readonly role: string;
}

interface ComposerDeps {
  readonly bindings: Pick<SessionHostBindings, 'identity'>;
  /** Returns the session beside which a view is shown, if any. Throws if the view is gone. */
  readonly requireView: (
    scope: AppScope,
    origin: ViewOrigin,
  ) => { readonly session?: SessionReference };
  readonly listWindows: () => readonly OpenWindow[];
  /** Returns the ids of the windows in which the session's conversation is open. */
  readonly listWindowsShowing: (session: SessionReference) => readonly number[];
}

/** Finds the window in whose composer a session is written to. */
export class SessionComposers {
  readonly #deps: ComposerDeps;

  constructor(deps: ComposerDeps) {
    this.#deps = deps;
  }

  /**
   * Runs the work with the conversation and its window, which is absent if the session is not open and no view asks.
   * `assertCurrent` throws once another window or conversation would be chosen.
   */
  async withTarget<Invocation extends ComposerInvocation, Result>(
    { scope, session }: { readonly scope: AppScope; readonly session: SessionReference },
    invocation: Invocation,
    work: (
      target: ComposerTarget,
      invocation: Invocation & { readonly inputBoxWebContentsId?: number },
    ) => Promise<Result>,
  ): Promise<Result> {
    const resolve = () => {
      const identity = this.#deps.bindings.identity(session);
      if (!identity) {
        throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Native execution target is missing');
      }
      const window = chooseWindow(scope, session, invocation.viewOrigin, this.#deps);
      return { identity, window };
    };
    invocation.assertCurrent();
    const { identity, window } = resolve();
    const assertCurrent = (): void => {
      invocation.assertCurrent();
      const current = resolve();
      const isSame =
        current.identity.chatId === identity.chatId &&
        current.identity.subChatId === identity.subChatId &&
        current.window === window;
      if (!isSame) throw revoked('The Session Composer target changed');
    };
    const { kind: sessionKind, sessionId } = session;
    const target = { appId: scope.appId, sessionKind, sessionId, ...identity };
    const chosen = window !== undefined && { inputBoxWebContentsId: window };
    return work(target, { ...invocation, ...chosen, assertCurrent });
  }
}

function chooseWindow(
  scope: AppScope,
  session: SessionReference,
  origin: ViewOrigin | undefined,
  deps: ComposerDeps,
): number | undefined {
  const windows = deps.listWindows();
  if (origin) {
    const view = deps.requireView(scope, origin);
    if (!windows.some(({ webContentsId }) => webContentsId === origin.webContentsId)) {
      throw revoked('The caller View window is unavailable');
    }
    if (view.session && isSameSession(view.session, session)) return origin.webContentsId;
  }
  const showing = deps.listWindowsShowing(session);
  const possible =
    showing.length === 0 && origin
      ? windows
          .filter(({ role }) => role === 'workspace' || role === 'pop')
          .map(({ webContentsId }) => webContentsId)
      : showing;
  if (possible.length === 1) return possible[0];
  if (possible.length === 0 && !origin) return undefined;
  throw revoked('The target Session has no unique Composer window');
}

function revoked(message: string): AgentCapabilityError {
  return new AgentCapabilityError('CAPABILITY_REVOKED', message);
}
