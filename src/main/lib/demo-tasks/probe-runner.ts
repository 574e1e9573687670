import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import type { ServiceClient } from '#main/auth/api/service-client.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorName } from '#shared/errors.ts';
import { demoSessions } from './demo-sessions.ts';
import {
  prepareDemoSessionProbe,
  runDesktopPromotionQualificationProbe,
  scheduleDesktopPromotionProbeReport,
} from './probe.ts';
import type { DemoReplayState, DemoSessionReceipt } from './receipt.ts';
import type { DemoTasks } from './types.ts';

type Request = Parameters<DemoTasks['qualify']>[0];

interface Deps {
  client: Pick<ServiceClient, 'send'>;
  models?: Pick<UtilityModelClient, 'query'>;
  captureOwner?: () => string;
}

const log = createCategoryLogger('DemoTasks');

/** Runs the probe of a replay when it is due, and reports how it has ended. */
export class ProbeRunner {
  readonly #deps: Deps;
  /** The attempts that run in this process, by the key of their receipt. */
  readonly #running = new Map<string, Promise<void>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async qualify({
    key,
    campaignId,
    casePrompt,
    assertCurrent,
  }: Request): Promise<DemoSessionReceipt> {
    const running =
      this.#running.get(key) ??
      this.#run({ key, casePrompt, assertCurrent }).finally(() => this.#running.delete(key));
    this.#running.set(key, running);
    await running;
    const { client } = this.#deps;
    await scheduleDesktopPromotionProbeReport(key, assertCurrent, { campaignId, client });
    assertCurrent();
    const receipt = demoSessions.read(key);
    // The user has deleted the example meanwhile.
    if (!receipt) throw new Error('Promotion replay is missing');
    return receipt;
  }

  async #run({ key, casePrompt, assertCurrent }: Omit<Request, 'campaignId'>): Promise<void> {
    settleInterrupted(key, assertCurrent);
    const { models } = this.#deps;
    const { instanceId, probeExecution } = this.#prepare(key, assertCurrent) ?? {};
    if (!instanceId || !probeExecution) return;
    const { sessionId, appModeId, startedAt } = probeExecution;
    let status = 'completed';
    try {
      const probe = { instanceId, sessionId, appModeId, casePrompt };
      await runDesktopPromotionQualificationProbe(probe, models);
    } catch (error) {
      log.warn('Desktop promotion probe failed', { errorName: errorName(error) });
      status = 'failed';
    }
    // The clock may have been set back meanwhile.
    const outcome = { status, endedAt: Math.max(Date.now(), startedAt) };
    demoSessions.finishProbeExecution(key, instanceId, outcome, assertCurrent, sessionId);
  }

  /** Returns the replay if a new attempt begins. One that cannot begin has failed, and is tried again like any other. */
  #prepare(key: string, assertCurrent: () => void): DemoReplayState | undefined {
    try {
      const { captureOwner } = this.#deps;
      const { receipt, isNew } = prepareDemoSessionProbe(key, assertCurrent, captureOwner);
      return isNew ? receipt.replay : undefined;
    } catch (error) {
      const { replay } = demoSessions.read(key) ?? {};
      if (!replay) throw error;
      demoSessions.recordReplayProbe(key, replay.instanceId, 'failed', assertCurrent);
      log.warn('Desktop promotion probe could not begin', { errorName: errorName(error) });
      return undefined;
    }
  }
}

/** Ends an attempt that was running when the application was closed, so that it can be repeated. */
function settleInterrupted(key: string, assertCurrent: () => void): void {
  const { replay } = demoSessions.read(key) ?? {};
  if (!replay?.probeExecution || replay.probeExecution.outcome) return;
  const { instanceId, probeExecution } = replay;
  const outcome = { status: 'interrupted', endedAt: probeExecution.startedAt };
  demoSessions.finishProbeExecution(key, instanceId, outcome, assertCurrent);
}
