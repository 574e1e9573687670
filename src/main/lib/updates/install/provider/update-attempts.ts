import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { toTrimmedText } from '#shared/json.ts';
import { UpgradeAction } from '#shared/updates/update-query.ts';
import type { UpdaterConfiguration } from '#shared/updates/updater-program.ts';
import {
  createPendingUpdateAttempt,
  type PendingUpdateAttempt,
  readPendingUpdateAttempts,
  readUpdateCompletionMarker,
  removePendingUpdateAttempt,
  type UpdateScope,
  writeReinstallReceipt,
} from '../records/update-records.ts';
import type { Installable } from './installable.ts';

interface Options {
  /** A private directory for completion markers. */
  directory: string;
  getRunningVersion: () => string;
  /** Returns null if nobody is signed in. */
  getScope: () => UpdateScope | null;
}

/** An updater or installer that has not answered by then never will. */
const attemptLifetimeMs = 30 * 24 * 60 * 60_000;

/** Follows each start of the updater or of an installer until its result is known, also across restarts. */
export class UpdateAttempts {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Returns null if nobody is signed in. */
  create({
    action,
    offer,
    decided,
  }: Pick<Installable, 'action' | 'decided'> & {
    offer: { version: string };
  }): PendingUpdateAttempt | null {
    const { directory, getRunningVersion, getScope } = this.#options;
    const scope = getScope();
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    return (
      scope &&
      createPendingUpdateAttempt(
        {
          ...scope,
          sourceId: decided.sourceId,
          planRevision: toTrimmedText(decided.plan.planRevision) || undefined,
          // The service learns from the receipt that a reinstallation was applied, whatever it consisted of.
          action: decided.decision.action === UpgradeAction.Reinstall ? 'reinstall' : action,
          fromVersion: getRunningVersion(),
          targetVersion: offer.version,
        },
        path.join(directory, 'attempt-'),
      )
    );
  }

  /** Forgets the attempts with a known result, and returns the others, whose updater may still be at work. */
  settle(staged: string | null): PendingUpdateAttempt[] {
    const running = this.#options.getRunningVersion();
    return readPendingUpdateAttempts().filter((attempt) => {
      const { action, planRevision, fromVersion, targetVersion, createdAt } = attempt;
      const marker = readUpdateCompletionMarker(attempt.completionMarkerPath);
      const isAnswered = marker?.attemptId === attempt.attemptId;
      // Installing the running version again leaves no trace.
      const isReached = targetVersion === running && fromVersion !== running;
      const isWaiting = isAnswered
        ? targetVersion === staged
        : Date.now() - createdAt < attemptLifetimeMs;
      if (!isReached && isWaiting) return true;
      if (isReached && action === 'reinstall' && planRevision)
        writeReinstallReceipt(attempt, planRevision);
      removePendingUpdateAttempt(attempt);
      return false;
    });
  }
}

export function findAttempt(targetVersion: string): PendingUpdateAttempt | null {
  const attempts = readPendingUpdateAttempts();
  return attempts.find((attempt) => attempt.targetVersion === targetVersion) ?? null;
}

export function hasStartedInstaller(version: string): boolean {
  return findAttempt(version)?.action === 'reinstall';
}

/** Returns what the updater needs to say how the attempt has ended. */
export function toAttemptFields(
  attempt: PendingUpdateAttempt | null,
): Partial<UpdaterConfiguration> {
  return attempt
    ? { attempt_id: attempt.attemptId, completion_marker_path: attempt.completionMarkerPath }
    : {};
}
