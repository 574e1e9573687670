import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { toTrimmedText } from '#shared/json.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { ImportedScheduledRun, ImportedScheduledTask } from '../workflow/types.ts';
import {
  ACTIVE_AUTOMATION_STATUSES,
  manualRunTriggers,
  runMetadataKeys,
  SUCCESSFUL_RUN_STATUSES,
} from './halvo-format.ts';
import { readId } from '../foreign-data/read-rows.ts';
import { convertHalvoSchedule } from './recurrence.ts';
import { type HalvoAutomationRow, type HalvoRunRow, readRunMetadata } from './source-rows.ts';

interface ConversionOptions {
  workspaceSourceKey: string;
  timeZone?: string;
  now: Date;
  t: Translator;
  addIssue: (issue: ImportItemIssue) => void;
}

/** Precedes the session's id in the key of its conversation. */
export const SUB_CHAT_KEY_PREFIX = 'halvo:sub-chat:';

/**
 * Converts an automation to a scheduled task. One that could run at other times than before, or without instructions, is
 * switched off, and its description says what to check.
 */
export function toScheduledTaskRecord(
  automation: HalvoAutomationRow,
  { workspaceSourceKey, timeZone, now, t, addIssue }: ConversionOptions,
): ImportedScheduledTask {
  const { id, prompt, validFrom, validUntil } = automation;
  const item = automation.name ?? id;
  const { schedule, unresolvedSource } = convertHalvoSchedule(automation, timeZone);
  const isPromptEmpty = prompt.trim() === '';
  const startsLater = validFrom !== null && !(Date.parse(validFrom) <= now.getTime());
  const isValidityLost = validUntil !== null || startsLater;
  if (isPromptEmpty) addIssue({ code: 'SCHEDULE_PROMPT_EMPTY', item });
  if (unresolvedSource !== null) {
    addIssue({ code: 'SCHEDULE_NOT_CONVERTED', item, reason: unresolvedSource });
  }
  if (isValidityLost) addIssue({ code: 'SCHEDULE_VALIDITY_LOST', item });
  const noDate = t('dataImport.review.noDate');
  const notes = [
    t('dataImport.imported.schedule'),
    isPromptEmpty && t('dataImport.review.prompt'),
    unresolvedSource !== null && t('dataImport.review.schedule', { source: unresolvedSource }),
    (validFrom ?? validUntil) !== null &&
      t('dataImport.review.validity', { from: validFrom ?? noDate, until: validUntil ?? noDate }),
  ];
  const isFaithful = unresolvedSource === null && !isPromptEmpty && !isValidityLost;
  const createdAt = automation.createdAt ?? automation.updatedAt ?? now.getTime();
  return {
    sourceKey: id,
    sourceId: id,
    workspaceSourceKey,
    name: automation.name ?? t('dataImport.imported.schedule'),
    description: notes.filter(Boolean).join('\n'),
    enabled: isFaithful && ACTIVE_AUTOMATION_STATUSES.has(normalize(automation.status)),
    deleteAfterRun: null,
    missedRunPolicy: 'prompt',
    schedule: JSON.stringify(schedule),
    payload: JSON.stringify({ kind: 'agentTurn', message: prompt }),
    sourceChatSourceKey: null,
    sourceSubChatSourceKey: null,
    createdAt,
    updatedAt: automation.updatedAt ?? createdAt,
    deletedAt: null,
  };
}

/** Converts a run. `hasSession` says whether the run's conversation exists, so that the run can be linked to it. */
export function toScheduledRunRecord(
  run: HalvoRunRow,
  { hasSession, t }: { hasSession: (sessionId: string) => boolean; t: Translator },
): ImportedScheduledRun {
  const { threadId, automationId, runAt, createdAt } = run;
  const conversation = readRunConversationId(run);
  const chat = conversation !== null && hasSession(conversation) ? conversation : null;
  return {
    sourceKey: threadId,
    sourceId: threadId,
    taskSourceKey: automationId,
    chatSourceKey: chat,
    subChatSourceKey: chat === null ? null : SUB_CHAT_KEY_PREFIX + chat,
    runAt,
    durationMs: null,
    ...normalizeRunStatus(run, t),
    trigger: normalizeRunTrigger(run),
    createdAt,
  };
}

/** Returns the session in which the run worked, if it says so. */
export function readRunConversationId(run: HalvoRunRow): string | null {
  return readId(readRunMetadata(run)[runMetadataKeys.conversation]);
}

function normalizeRunStatus(
  { status, resultSuccess }: Pick<HalvoRunRow, 'status' | 'resultSuccess'>,
  t: Translator,
): Pick<ImportedScheduledRun, 'status' | 'error'> {
  const shown = { status: toTrimmedText(status) || t('dataImport.run.noStatus') };
  if (resultSuccess === 0) return { status: 'error', error: t('dataImport.run.failed', shown) };
  const isSuccess = resultSuccess === 1 || SUCCESSFUL_RUN_STATUSES.has(normalize(status));
  return isSuccess
    ? { status: 'ok', error: null }
    : { status: 'error', error: t('dataImport.run.unclear', shown) };
}

function normalizeRunTrigger(run: HalvoRunRow): string {
  return manualRunTriggers.includes(readRunMetadata(run)[runMetadataKeys.trigger])
    ? 'manual'
    : 'scheduled';
}

function normalize(status: string | null): string {
  return toTrimmedText(status).toLowerCase();
}
