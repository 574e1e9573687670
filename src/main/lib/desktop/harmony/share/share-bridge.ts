import type { HarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { callWithAnswer } from '../bridge-call.ts';

export const BRIDGE_CALLBACK_TIMEOUT_MS = 10_000;

interface Deps {
  isHarmony: boolean;
  callBridge: HarmonyBridge;
  log: Pick<CategoryLogger, 'warn'>;
}

export interface ShareStartRequest {
  /** Where the system puts received files, each transfer in a folder of its own. */
  inboxDirectory: string;
  webContentsId: number | undefined;
  /** Receives each event of the system as JSON text. */
  onEvent: (event: unknown) => void;
}

export interface ShareOutgoingRequest {
  transferId: string;
  title: string;
  files: { name: string; path: string; size: number }[];
}

type StartResult = { ok: boolean; supported?: boolean; error?: string };
type PrepareResult = { ok: boolean; error?: string };

/** Calls the system's share feature. No call rejects. */
export class ArkTsHarmonyShareBridge {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async isSupported(): Promise<boolean> {
    return this.#callBridge('HarmonyShare.IsSupported', [], isTrue, false);
  }

  async start(request: ShareStartRequest): Promise<StartResult> {
    if (!this.#deps.isHarmony) return { ok: false, supported: false, error: 'not-harmony' };
    const fallback = { ok: false, supported: true, error: 'invalid-start-result' };
    return this.#callBridge('HarmonyShare.Start', [request], toResult(fallback), fallback);
  }

  stop(): void {
    const { isHarmony, callBridge, log } = this.#deps;
    if (!isHarmony) return;
    try {
      callBridge('HarmonyShare.Stop', 'void', []);
    } catch (error) {
      log.warn('Harmony Share listener stop failed', { error: errorMessage(error) });
    }
  }

  async prepareOutgoing(request: ShareOutgoingRequest): Promise<PrepareResult> {
    if (!this.#deps.isHarmony) return { ok: false, error: 'not-harmony' };
    const fallback = { ok: false, error: 'invalid-prepare-result' };
    const args = [JSON.stringify(request)];
    return this.#callBridge('HarmonyShare.PrepareOutgoing', args, toResult(fallback), fallback);
  }

  async clearOutgoing(transferId: string): Promise<boolean> {
    return this.#callBridge('HarmonyShare.ClearOutgoing', [transferId], isTrue, false);
  }

  async #callBridge<Answer>(
    name: string,
    args: readonly unknown[],
    toAnswer: (value: unknown) => Answer,
    fallback: Answer,
  ): Promise<Answer> {
    const { isHarmony, callBridge, log } = this.#deps;
    if (!isHarmony) return fallback;
    return callWithAnswer({
      callBridge,
      name,
      args,
      timeoutMs: BRIDGE_CALLBACK_TIMEOUT_MS,
      toAnswer,
      onTimeout() {
        const data = { name, timeoutMs: BRIDGE_CALLBACK_TIMEOUT_MS };
        log.warn('Harmony Share ArkTS bridge callback timed out', data);
        return fallback;
      },
      onFailure(error) {
        const data = { name, error: errorMessage(error) };
        log.warn('Harmony Share ArkTS bridge call failed', data);
        return fallback;
      },
    });
  }
}

const isTrue = (value: unknown): boolean => value === true;

/** Returns the conversion of a JSON answer, which must at least say whether the call succeeded. */
function toResult<Result extends { ok: boolean }>(fallback: Result): (text: unknown) => Result {
  return (text) => {
    const value = typeof text === 'string' ? parseJson(text) : undefined;
    return isRecord(value) && typeof value.ok === 'boolean' ? (value as Result) : fallback;
  };
}
