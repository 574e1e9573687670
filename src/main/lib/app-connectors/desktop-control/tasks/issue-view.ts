import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { DesktopControlError } from '../desktop-control-error.ts';

/** A feedback report that was handed over. */
export interface IssueSubmission {
  requestId: string;
  phase: string;
  sessionId: string | null;
  chatId: string | null;
  diagnosticId: string | null;
  createdAt: string;
  updatedAt: string;
}

/** How far the report has come on its way to the service. */
export interface IssueDelivery {
  state: string;
  attentionReason?: string | null;
  url?: string | null;
  diagnosticId: string | null;
  createdAt: string;
  updatedAt: string;
}

const terminalIssueStates: ReadonlySet<string> = new Set(['completed', 'expired']);
const screenshotExtensions: ReadonlySet<string> = new Set(['.png', '.jpg', '.gif', '.webp']);
const maxScreenshotBytes = 10 * 1024 * 1024;

/** Describes a report to the program that has filed it. */
export function viewIssue(submission: IssueSubmission, delivery: IssueDelivery | undefined) {
  const isAccepted = submission.phase === 'accepted';
  const state = delivery?.state ?? (isAccepted ? 'queued' : submission.phase);
  const { diagnosticId, createdAt, updatedAt } = delivery ?? submission;
  return {
    issue_id: submission.requestId,
    state,
    terminal: terminalIssueStates.has(state),
    saved: isAccepted || delivery !== undefined,
    delivered: state === 'completed',
    attention_reason: delivery?.attentionReason ?? null,
    url: delivery?.url ?? null,
    session_id: submission.sessionId,
    chat_id: submission.chatId,
    diagnostic_id: diagnosticId,
    created_at: createdAt,
    updated_at: updatedAt,
  };
}

/** Returns the normalised paths of a report's screenshots. Throws for a file that may not be attached. */
export async function validateScreenshots(paths: readonly string[]): Promise<string[]> {
  const checked: string[] = [];
  for (const file of paths) {
    if (!path.isAbsolute(file)) throw invalid('Screenshot path must be absolute');
    if (!screenshotExtensions.has(path.extname(file).toLowerCase())) {
      throw invalid('Screenshot must be png, jpg, gif or webp');
    }
    // A link could lead to a file of another kind.
    const stats = await lstat(file).catch(() => undefined);
    if (!stats?.isFile()) throw invalid('Screenshot must be an existing regular file');
    if (stats.size > maxScreenshotBytes) throw invalid('Screenshot exceeds 10 MiB');
    checked.push(path.normalize(file));
  }
  return checked;
}

function invalid(message: string): DesktopControlError {
  return new DesktopControlError('INVALID_INPUT', message);
}
