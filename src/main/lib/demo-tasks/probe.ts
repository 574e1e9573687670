import { randomUUID } from 'node:crypto';
import { captureSharedChatIdentityOwner } from '#main/auth/accounts.ts';
import type { ServiceClient } from '#main/auth/api/service-client.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorName } from '#shared/errors.ts';
import { promotionPaths } from '#shared/promotion/service-api.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { canRetryDemoSessionProbe, demoSessions, findTarget, isDeleted } from './demo-sessions.ts';
import { isCurrent } from './errors.ts';
import type { DemoSessionReceipt, ProbeExecution } from './receipt.ts';

const log = createCategoryLogger('DemoTasks');

const sessionName = '活动回放后台验证';
const systemPrompt =
  '请简短概括给定办公任务的交付目标，不调用工具，也不要声称已经创建文件或完成任务。';
const question = '请用一句话概括下面任务的交付目标：';

interface Probe {
  instanceId: string;
  sessionId: string;
  appModeId?: string;
  casePrompt: string;
  signal?: AbortSignal;
}

/** Begins an attempt of the probe if one is due. */
export function prepareDemoSessionProbe(
  key: string,
  assertCurrent: () => void,
  captureOwner: () => string = captureSharedChatIdentityOwner,
): { receipt: DemoSessionReceipt; isNew: boolean } {
  assertCurrent();
  const receipt = demoSessions.read(key);
  const target = receipt && findTarget(receipt);
  if (!receipt?.replay || !target) throw new Error('Promotion replay is missing');
  const { instanceId, probeExecution, probeStatus, status } = receipt.replay;
  const isFinal = probeStatus === 'succeeded' || probeStatus === 'failed';
  if (!canRetryDemoSessionProbe(receipt.replay) && (probeExecution || isFinal)) {
    return { receipt, isNew: false };
  }
  const { chatId, subChatId } = target;
  // Users may delete the example once they have watched it.
  const namespace =
    status === 'completed' && isDeleted(target)
      ? AppProfile.sessionNamespace
      : demoSessions.readProbeSessionNamespace(chatId, subChatId, assertCurrent);
  const now = Date.now();
  const execution: ProbeExecution = {
    turnId: probeStatus === 'failed' ? randomUUID() : instanceId,
    ownerKey: captureOwner(),
    sessionId: randomUUID(),
    sessionName,
    promptPreview: sessionName,
    sessionCreatedAt: now,
    startedAt: now,
    appModeId: AppProfile.resolveModeByNamespace(namespace)?.id ?? AppProfile.appModeId,
  };
  return demoSessions.prepareProbeExecution(key, instanceId, execution, assertCurrent);
}

/** Asks a small model for one sentence. Throws if the answer is empty or calls a tool. */
export async function runDesktopPromotionQualificationProbe(
  { instanceId, sessionId, appModeId, casePrompt, signal }: Probe,
  client?: Pick<UtilityModelClient, 'query'>,
): Promise<void> {
  const scope = requireChatIdentityScope();
  const models =
    client ?? (await import('#main/lib/agent-engines/engines.ts')).getUtilityModelClient();
  const { assistantText, toolCalls, hasPendingToolCalls } = await models.query({
    correlationId: instanceId,
    billingTurnId: instanceId,
    owner: { scope, sessionId },
    ...(appModeId !== undefined && { appModeId }),
    purpose: 'promotion-qualification',
    level: 'lite',
    systemPrompt,
    prompt: `${question}\n\n${casePrompt}`,
    maxTokens: 1280,
    reasoning: 'disabled',
    timeoutMs: 15_000,
    ...(signal && { signal }),
  });
  if (assistantText.trim() === '' || toolCalls.length > 0 || hasPendingToolCalls) {
    throw new Error('Promotion probe returned no summary');
  }
}

interface ReportContext {
  campaignId: string;
  client: Pick<ServiceClient, 'send'>;
}

const reports = new Map<string, { assertCurrent: () => void; done: Promise<void> }>();

/**
 * Tells the promotion service how the attempts have ended. At most one report runs for each receipt. It never rejects: what
 * failed is reported the next time.
 */
export function scheduleDesktopPromotionProbeReport(
  key: string,
  assertCurrent: () => void,
  context: ReportContext,
): Promise<void> {
  const pending = reports.get(key);
  if (pending && isCurrent(pending.assertCurrent)) return pending.done;
  const done = reportDesktopPromotionProbe(key, assertCurrent, context)
    .catch((error: unknown) => {
      const name = error instanceof Error ? errorName(error) : 'unknown';
      log.warn('Desktop promotion probe report stopped', { errorName: name });
    })
    .finally(() => {
      if (reports.get(key) === report) reports.delete(key);
    });
  const report = { assertCurrent, done };
  reports.set(key, report);
  return done;
}

async function reportDesktopPromotionProbe(
  key: string,
  assertCurrent: () => void,
  { campaignId, client }: ReportContext,
): Promise<void> {
  assertCurrent();
  const { replay } = demoSessions.read(key) ?? {};
  if (!replay) throw new Error('Promotion replay is missing');
  const { instanceId, previousProbeExecutions = [], probeExecution } = replay;
  for (const execution of [...previousProbeExecutions, probeExecution]) {
    if (!execution?.outcome || execution.reported) continue;
    const { sessionId, startedAt, outcome } = execution;
    await client.send({
      method: 'POST',
      path: promotionPaths.probe(campaignId),
      json: {
        session_id: sessionId,
        status: outcome.status,
        started_at: startedAt,
        ended_at: outcome.endedAt,
      },
      assertCurrent,
    });
    demoSessions.confirmProbeReported(key, instanceId, assertCurrent, sessionId);
  }
}
