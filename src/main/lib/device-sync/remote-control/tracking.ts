import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { CatchUpResult } from './history-import.ts';

/** The analytics service knows these names. */
export const REMOTE_CONTROL_EVENTS = {
  ARTIFACT_PREVIEW: 'remote_control_artifact_preview',
  ERROR: 'remote_control_error',
  HISTORY_IMPORT: 'remote_control_history_import',
} as const;

interface ArtifactPreview {
  sessionId: string;
  subChatId: string;
  result: 'success' | 'failed';
  path?: string | undefined;
  displayPath?: string | undefined;
  kind?: string | undefined;
  size?: number | undefined;
  mime?: string | undefined;
  artifactId?: string | undefined;
  failReason?: string | undefined;
}

/** Reports that a remote client has asked for a file. */
export function trackRcArtifactPreview(record: ArtifactPreview): void {
  const { size, mime, artifactId, failReason, kind, path, displayPath } = record;
  send({
    event_type: REMOTE_CONTROL_EVENTS.ARTIFACT_PREVIEW,
    session_id: record.sessionId,
    sub_chat_id: record.subChatId,
    result: record.result,
    path: path?.slice(0, 500),
    display_path: displayPath?.slice(0, 500),
    kind,
    size_bucket: size === undefined ? undefined : sizeBucket(size),
    mime,
    artifact_id: artifactId,
    fail_reason: failReason?.slice(0, 200),
  });
}

interface Session {
  sessionId: string;
  subChatId: string;
}

export function trackRcHistoryImport(
  { sessionId, subChatId }: Session,
  { importedEvents, deltaCount, fromSeq, toSeq }: CatchUpResult,
): void {
  send({
    event_type: REMOTE_CONTROL_EVENTS.HISTORY_IMPORT,
    session_id: sessionId,
    sub_chat_id: subChatId,
    imported_events: importedEvents,
    delta_count: deltaCount,
    from_seq: fromSeq,
    to_seq: toSeq,
  });
}

export function trackRcError({ sessionId, subChatId }: Session, stage: string, reason: string) {
  const error = { stage, reason: reason.slice(0, 200) };
  const session = { session_id: sessionId, sub_chat_id: subChatId };
  send({ event_type: REMOTE_CONTROL_EVENTS.ERROR, ...session, ...error });
}

function sizeBucket(bytes: number): string {
  const megabytes = bytes / 2 ** 20;
  if (megabytes < 1) return '<1MB';
  if (megabytes < 10) return '1-10MB';
  return megabytes < 100 ? '10-100MB' : '>=100MB';
}

/** Leaves out what is not known. */
function send(event: Record<string, string | number | undefined> & { event_type: string }): void {
  const known = Object.entries(event).filter(([, value]) => value !== undefined);
  const record = { ...Object.fromEntries(known), event_type: event.event_type };
  // What cannot be reported is lost, and nothing else.
  trackingService.trackImmediate(record).catch(() => {});
}
