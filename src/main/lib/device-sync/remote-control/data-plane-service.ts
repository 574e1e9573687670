import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { prepareArtifact } from './artifacts.ts';
import { buildControlError, buildControlSuccess, type ControlRequest } from './control-requests.ts';
import type { CatchUpRequest, CatchUpResult } from './history-import.ts';
import type { SessionBridge } from './session-bridge.ts';
import { trackRcError, trackRcHistoryImport } from './tracking.ts';

const CATCHUP_BARRIER_TIMEOUT_MS = 15_000;

export interface AttachedSession {
  /** The remote session. */
  sessionId: string;
  subChatId: string;
  cwd: string;
  bridge: Pick<SessionBridge, 'enqueueOutbound' | 'transport'>;
}

export type ControlHandler = (
  session: AttachedSession,
  request: ControlRequest['request'],
) => Promise<object | void>;

interface Deps {
  catchUp?: (request: CatchUpRequest) => Promise<CatchUpResult>;
  advanceWatermark?: (request: CatchUpRequest) => void;
  /** Returns the id of the engine's session, if the conversation has one. */
  getSdkSessionId?: (subChatId: string) => string | null | undefined;
  /** By the subtype of the request. */
  handlers: Readonly<Record<string, ControlHandler>>;
  catchUpTimeoutMs?: number;
  log: CategoryLogger;
}

/** Knows the attached sessions, keeps their histories complete and answers the requests of remote clients. */
export class RcDataPlaneService {
  readonly bySessionId = new Map<string, AttachedSession>();
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Waits until the remote session has the earlier messages. The session goes on without them if that fails. */
  async runCatchUpBarrier(sessionId: string, subChatId: string, cwd: string): Promise<void> {
    const { catchUp, getSdkSessionId, log } = this.#deps;
    const { catchUpTimeoutMs = CATCHUP_BARRIER_TIMEOUT_MS } = this.#deps;
    try {
      const sdkSessionId = getSdkSessionId?.(subChatId);
      if (!catchUp || !sdkSessionId) return;
      const request = { remoteSessionId: sessionId, sdkSessionId, cwd };
      const result = await withDeadline(catchUpTimeoutMs, () => catchUp(request));
      if (result.importedEvents > 0) trackRcHistoryImport({ sessionId, subChatId }, result);
    } catch (error) {
      const isLate = error instanceof DeadlineError;
      const reason = isLate ? 'catch-up barrier timeout' : errorMessage(error);
      log.warn('catch-up barrier failed, proceeding with resume', { sessionId, error: reason });
      trackRcError({ sessionId, subChatId }, 'catchup', reason);
    }
  }

  /** Notes that the remote session has followed a turn to its end. Never throws. */
  handleTurnComplete(sessionId: string): void {
    const { advanceWatermark, getSdkSessionId, log } = this.#deps;
    const session = this.bySessionId.get(sessionId);
    if (!session) return;
    try {
      const sdkSessionId = getSdkSessionId?.(session.subChatId);
      if (!advanceWatermark || !sdkSessionId) return;
      advanceWatermark({ remoteSessionId: sessionId, sdkSessionId, cwd: session.cwd });
    } catch (error) {
      log.debug('advanceWatermark failed', { sessionId, error: errorMessage(error) });
    }
  }

  /** Carries out a request of the remote client and sends it one response. */
  async handleControlRequest(session: AttachedSession, control: ControlRequest): Promise<void> {
    const { subtype, requestId, request } = control;
    const { sessionId, bridge } = session;
    this.#deps.log.info('inbound control_request', { sessionId, subtype, requestId });
    let response: object;
    try {
      const result = await this.#carryOut(session, subtype, request);
      response = buildControlSuccess(requestId, result ?? undefined);
    } catch (error) {
      response = buildControlError(requestId, errorMessage(error));
    }
    bridge.enqueueOutbound([response]);
  }

  async #carryOut(
    session: AttachedSession,
    subtype: string,
    request: ControlRequest['request'],
  ): Promise<object | void> {
    if (subtype === 'prepare_artifact') {
      const { transport } = session.bridge;
      return prepareArtifact({ ...session, transport }, request.path);
    }
    const { handlers } = this.#deps;
    if (!Object.hasOwn(handlers, subtype)) throw new Error(`unsupported subtype: ${subtype}`);
    return handlers[subtype]!(session, request);
  }
}
