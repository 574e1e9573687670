import type { AgentAcceptanceSnapshot } from '../../response-model.ts';
import type { ManagementChange } from './requests.ts';
import type { SessionActivity, SessionSummary, SummarySource } from './summaries.ts';

/** A session as lists of an application's conversations show it. */
export interface ManagementEntry {
  readonly id: string;
  readonly kind: 'agentDock' | 'desk' | 'native';
  readonly agent: AgentAcceptanceSnapshot;
  readonly title: string | null;
  readonly status: string;
  readonly createdAt: string;
  readonly lastActivityAt: string;
  readonly lastResponseCompletedAt: string | null;
  /** Changes whenever the title, the pin or the archive state does. An update names the one that it has seen. */
  readonly managementRevision: number;
  readonly pinned: boolean;
  readonly pinnedAt: string | null;
  readonly archivedAt: string | null;
  readonly summary: SessionSummary | null;
  /** True if the session has gone on since the summary was written. */
  readonly summaryStale: boolean;
  /** Null until the agent was asked something. */
  readonly activity: SessionActivity | null;
  readonly hasContent: boolean;
}

export interface ManagementUpdateResult {
  readonly sessionId: string;
  readonly entry: ManagementEntry | null;
  readonly errorCode: 'SESSION_NOT_FOUND' | 'REVISION_CONFLICT' | null;
}

/** How the sessions of one application are listed, whatever their kind. */
export interface ManagedSessions {
  retrieve: (sessionId: string) => ManagementEntry | null;
  /** Does nothing if the session has gone on since `activityVersion`. */
  markRead: (sessionId: string, activityVersion: string) => ManagementEntry;
  /** Returns null while the agent answers, and before it was asked anything. */
  readSummarySource: (sessionId: string) => SummarySource | null;
  /** Returns null, and stores nothing, if the session has gone on since the summary's source was read. */
  saveSummary: (
    sessionId: string,
    sourceVersion: string,
    summary: SessionSummary,
  ) => ManagementEntry | null;
}

/**
 * Applies all updates whose session is still as the caller saw it. `apply` gets the revision that the session has by
 * then, because an earlier update of the batch may have moved its pin.
 */
export function applyUpdates(
  updates: readonly ManagementChange[],
  retrieve: (sessionId: string) => ManagementEntry | null,
  apply: (update: ManagementChange) => unknown,
): readonly ManagementUpdateResult[] {
  const checked = updates.map((update) => {
    const entry = retrieve(update.sessionId);
    if (!entry) return { update, errorCode: 'SESSION_NOT_FOUND' } as const;
    const isCurrent = entry.managementRevision === update.expectedRevision;
    return { update, errorCode: isCurrent ? null : 'REVISION_CONFLICT' } as const;
  });
  for (const { update, errorCode } of checked) {
    if (errorCode) continue;
    apply({ ...update, expectedRevision: retrieve(update.sessionId)!.managementRevision });
  }
  return checked.map(({ update: { sessionId }, errorCode }) => ({
    sessionId,
    entry: errorCode ? null : retrieve(sessionId),
    errorCode,
  }));
}
