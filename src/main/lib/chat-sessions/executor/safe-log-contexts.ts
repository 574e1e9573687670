import type { PluginRuntimePreparation } from '#main/lib/extensions/plugin-runtime/strategies/strategies.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { shortId } from '#shared/bound-logger.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import type { TurnTrace } from '../turns/turn-metrics.ts';

// Logs can leave the computer with feedback, so these contexts hold no content and no complete id.

interface RouteFacts {
  chatId: string;
  subChatId: string;
  turnId: string;
  sessionId?: string;
  route?: ModelExecutionRouteV2;
  /** Whether the conversation had a route before this turn. */
  hadPersistedExecutionRoute: boolean;
}

/** Describes the model that a turn uses. */
export function buildSafeModelExecutionRouteLogContext(facts: RouteFacts) {
  const { chatId, subChatId, turnId, sessionId, route, hadPersistedExecutionRoute } = facts;
  return {
    chatIdSuffix: shortId(chatId),
    subChatId: shortId(subChatId),
    turnIdSuffix: shortId(turnId),
    // Support can find the turn with it, if the user names the turn.
    turnCorrelationKey: `sha256-v1:${sha256Hex(turnId)}`,
    sessionIdSuffix: sessionId ? shortId(sessionId) : null,
    harness: route?.harness ?? 'unknown',
    engineId: route?.engineId ?? null,
    apiProtocol: route?.apiProtocol,
    catalogVersion: route?.catalogVersion,
    catalogScopeIdSuffix: route && shortId(route.catalogScopeId),
    catalogSource: route?.catalogSource,
    routeSource: route?.routeSource,
    hadPersistedExecutionRoute,
  };
}

interface PluginFacts {
  turnId: string;
  preparation: PluginRuntimePreparation;
  pluginCount: number;
  turnStartedAt: number;
  startedAt: number;
  endedAt: number;
  /** Tells which earlier history an engine's session can continue. */
  historyCompatibilitySignature?: string;
}

/** Describes what a turn's engine receives from plugins. */
export function buildSafeHarnessPluginRuntimeLogContext(facts: PluginFacts) {
  const { preparation, turnId, pluginCount, turnStartedAt, startedAt, endedAt } = facts;
  const { launchPlan, commandTransport, ordinarySkillCatalogId } = preparation;
  const count = (state: string): number =>
    launchPlan?.receipts.filter((receipt) => receipt.state === state).length ?? 0;
  return {
    turnIdSuffix: shortId(turnId),
    harness: preparation.harness,
    strategyId: preparation.strategyId,
    refreshMode: preparation.refreshMode,
    commandTransport,
    snapshotIdPrefix: prefixOf(preparation.snapshotId),
    ordinarySkillCatalogIdPrefix: prefixOf(ordinarySkillCatalogId),
    historyCompatibilitySignaturePrefix: prefixOf(facts.historyCompatibilitySignature),
    pluginCount,
    durationMs: durationBetween(startedAt, endedAt),
    elapsedMs: durationBetween(turnStartedAt, endedAt),
    hasLaunchPlan: launchPlan !== undefined,
    adapterVersion: launchPlan?.adapterVersion ?? null,
    planSignaturePrefix: prefixOf(launchPlan?.signature),
    receiptCounts: {
      native: count('native'),
      adapted: count('adapted'),
      excluded: count('excluded'),
      unsupported: count('unsupported'),
      invalid: count('invalid'),
    },
    hostCompilesPluginCommands: commandTransport === 'host-compiled',
  };
}

interface FirstOutputFacts {
  turnId: string;
  trace: TurnTrace;
  executionEnvironment?: string;
  turnStartedAt: number;
  outputAt: number;
}

/** Describes how long the user has waited for the first word of an answer. */
export function buildSafeTurnFirstOutputLogContext(facts: FirstOutputFacts) {
  const { turnId, trace, executionEnvironment, turnStartedAt, outputAt } = facts;
  const { harness = 'unknown', attempt = 'initial', launchKind, submittedAt, firstEventAt } = trace;
  return {
    event: 'turn_first_assistant_output',
    turnIdSuffix: shortId(turnId),
    harness,
    attempt,
    launchKind,
    runtimeCreated: launchKind === 'create' || launchKind === 'resume',
    executionEnvironment,
    ttftMs: durationBetween(turnStartedAt, outputAt),
    ...(submittedAt !== undefined && {
      preSubmitMs: durationBetween(turnStartedAt, submittedAt),
      postSubmitMs: durationBetween(submittedAt, outputAt),
    }),
    ...(submittedAt !== undefined &&
      firstEventAt !== undefined && {
        submitToFirstRuntimeEventMs: durationBetween(submittedAt, firstEventAt),
        firstRuntimeEventToOutputMs: durationBetween(firstEventAt, outputAt),
      }),
  };
}

/** The computer's clock can be set back during a turn. */
function durationBetween(from: number, to: number): number {
  return Math.max(0, Math.round(to - from));
}

function prefixOf(id: string | undefined): string | null {
  return id === undefined ? null : id.slice(0, 12);
}
