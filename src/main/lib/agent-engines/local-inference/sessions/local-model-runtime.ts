import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalRuntimeState } from '#shared/local-inference/session.ts';
import type { LocalInferencePhase } from '#shared/local-inference/setup-state.ts';
import { RuntimeModelConnectionUnavailableError } from '../../model-connections/model-connection.ts';
import type { LocalInferenceProductService, RuntimeSnapshot } from '../workflow/types.ts';
import { getRegisteredLocalInferenceProductService } from '../product.ts';
import { getLocalModelSessions, type LocalModelSessions } from './local-model-sessions.ts';

interface Deps {
  getProduct: () => LocalInferenceProductService | undefined;
  sessions: Pick<
    LocalModelSessions,
    | 'claimLocalModelSession'
    | 'getLocalModelSessionRuntimeModel'
    | 'readSnapshot'
    | 'trackLocalModelSessionExecution'
  >;
}

/** The phases in which the user has to prepare the model first. Everything else that is not listed is on its way. */
const phases: Partial<Record<LocalInferencePhase, LocalRuntimeState['phase']>> = {
  ready: 'ready',
  failed: 'failed',
  stopped: 'stopped',
  idle: 'needs-preparation',
  ineligible: 'needs-preparation',
  awaiting_confirmation: 'needs-preparation',
  cancelled: 'needs-preparation',
  preparing_artifacts: 'needs-preparation',
  paused: 'needs-preparation',
  installing_runtime: 'needs-preparation',
};

/** Says that a turn cannot run, because the model on this device is not available. The cause is the reason's code. */
export class LocalRuntimeUnavailableError extends RuntimeModelConnectionUnavailableError {
  constructor(cause: string | undefined) {
    super('本地推理服务不可用；不会回退到云模型', { cause });
  }
}

/** Starts the server of the model on this device when a conversation or the start page needs it. */
export class LocalModelRuntime {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the product. Throws unless the conversation may use it, and it serves the conversation's model. */
  getRuntimeAccess(subChatId: string): LocalInferenceProductService {
    const product = this.#requireProduct();
    const modelId = this.#deps.sessions.getLocalModelSessionRuntimeModel(subChatId);
    if (modelId !== product.getModelId()) {
      throw new CodedError('LOCAL_MODEL_SESSION_MODEL_MISMATCH');
    }
    return requireAvailable(product);
  }

  /** Returns the product. Throws if another identity holds the model or, with `isExclusive`, if anybody does. */
  getHomeRuntimeAccess(isExclusive: boolean): LocalInferenceProductService {
    const { occupiedByOtherIdentity, owner } = this.#deps.sessions.readSnapshot();
    if (occupiedByOtherIdentity || (isExclusive && owner)) {
      throw new CodedError('LOCAL_MODEL_SESSION_OCCUPIED');
    }
    return requireAvailable(this.#requireProduct());
  }

  /** Starts the server for a new conversation, and returns how that went. */
  async ensureLocalModelHomeRuntime(): Promise<LocalRuntimeState> {
    try {
      this.getHomeRuntimeAccess(true);
      // The user's first message may take the model while it starts, and must find it running.
      return await restoreForCaller(() => this.getHomeRuntimeAccess(false), false);
    } catch (error) {
      return this.#describeFailure(error);
    }
  }

  /** Gives the model to the conversation, starts the server, and returns how that went. */
  async ensureLocalModelSessionRuntime(
    subChatId: string,
    { allowRetry }: { allowRetry: boolean },
  ): Promise<LocalRuntimeState> {
    const { sessions } = this.#deps;
    try {
      this.getRuntimeAccess(subChatId);
      sessions.claimLocalModelSession(subChatId);
      const release = sessions.trackLocalModelSessionExecution(subChatId);
      try {
        return await restoreForCaller(() => this.getRuntimeAccess(subChatId), allowRetry);
      } finally {
        release();
      }
    } catch (error) {
      return this.#describeFailure(error);
    }
  }

  /** Resolves when the server can answer the conversation. Nothing falls back to a model elsewhere. */
  async waitForLocalModelSessionRuntime(subChatId: string, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    try {
      const product = this.getRuntimeAccess(subChatId);
      const starting = this.ensureLocalModelSessionRuntime(subChatId, { allowRetry: false });
      const { phase, errorCode: cause } = await untilAborted(starting, signal);
      if (this.#deps.getProduct() !== product) throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
      if (phase !== 'ready' || product.getRuntimeSnapshot().phase !== 'ready') {
        throw new LocalRuntimeUnavailableError(cause);
      }
    } catch (error) {
      signal.throwIfAborted();
      const isKnown =
        error instanceof LocalIdentityError || error instanceof LocalRuntimeUnavailableError;
      throw isKnown ? error : new LocalRuntimeUnavailableError(errorMessage(error));
    }
  }

  #requireProduct(): LocalInferenceProductService {
    const product = this.#deps.getProduct();
    if (!product) throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
    return product;
  }

  #describeFailure(error: unknown): LocalRuntimeState {
    if (error instanceof LocalIdentityError) throw error;
    const product = this.#deps.getProduct();
    const state = product && toRuntimeState(product.getRuntimeSnapshot());
    if (state?.phase === 'failed' || state?.phase === 'needs-preparation') return state;
    return { phase: 'unavailable', errorCode: errorCode(error) ?? 'LOCAL_RUNTIME_UNAVAILABLE' };
  }
}

let runtime: LocalModelRuntime | undefined;

export function getLocalModelRuntime(): LocalModelRuntime {
  runtime ??= new LocalModelRuntime({
    getProduct: getRegisteredLocalInferenceProductService,
    sessions: getLocalModelSessions(),
  });
  return runtime;
}

/** Starts the server for a caller. Throws as soon as the caller no longer has access to the same product. */
export async function restoreForCaller(
  getProduct: () => LocalInferenceProductService,
  allowRetry: boolean,
): Promise<LocalRuntimeState> {
  const product = getProduct();
  const check = (): void => {
    if (accessOrFail(getProduct) !== product) throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
  };
  const restore = async (options: { allowRetry: boolean }): Promise<LocalRuntimeState> => {
    const snapshot = await product.restoreInstalledRuntime(check, options);
    check();
    return toRuntimeState(snapshot);
  };
  try {
    return await restore({ allowRetry });
  } catch (error) {
    if (!(error instanceof LocalIdentityError)) throw error;
    // Another identity had begun the start, and has left. Ours is tried once more.
    check();
  }
  try {
    return await restore({ allowRetry: true });
  } catch (cause) {
    if (!(cause instanceof LocalIdentityError)) throw cause;
    check();
    throw new CodedError('LOCAL_RUNTIME_START_FAILED', { cause });
  }
}

function accessOrFail(
  getProduct: () => LocalInferenceProductService,
): LocalInferenceProductService {
  try {
    return getProduct();
  } catch (cause) {
    if (cause instanceof LocalIdentityError) throw cause;
    throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE', { cause });
  }
}

function requireAvailable(product: LocalInferenceProductService): LocalInferenceProductService {
  if (product.getRuntimeSnapshot().phase === 'unavailable') {
    throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
  }
  return product;
}

function toRuntimeState({ phase, errorCode: code }: RuntimeSnapshot): LocalRuntimeState {
  const state = phase === 'unavailable' ? phase : (phases[phase] ?? 'starting');
  return { phase: state, ...(code && { errorCode: code }) };
}
