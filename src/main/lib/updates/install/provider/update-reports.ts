import type { CommittedAuthContextSnapshot } from '#main/auth/signed-in-account.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { classifyDownloadError, type UpdaterFailure } from '../../state/update-progress.ts';
import type { AppUpdateStateService } from '../../state/update-state-service.ts';
import { resolveUpgradeFlowStrategy } from '../installers/flow-strategy.ts';
import { readPendingUpdateAttempts, recordUpgradeFailure } from '../records/update-records.ts';
import type { Decided, Installable } from './installable.ts';

interface Options {
  stateService: Pick<AppUpdateStateService, 'setDiagnostics'>;
  profile: AppProfileFacade;
  getAuthContext: () => CommittedAuthContextSnapshot | null;
  getRunningVersion: () => string;
  schedulerId: string;
  /** Sends an event at once, because the application may end soon. Never rejects. */
  track: (event: { event_type: string } & Record<string, unknown>) => void;
}

/** Says how updates go: to the diagnostics of the update state, and to the usage statistics. */
export class UpdateReports {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  publishDiagnostics(lastCheckResult: string, lastDecided: Decided | undefined): void {
    const { profile, stateService, schedulerId } = this.#options;
    const pending = readPendingUpdateAttempts().find(
      ({ profileId, releaseLine }) =>
        profile.isReady && profileId === profile.id && releaseLine === profile.updateReleaseLine,
    );
    stateService.setDiagnostics({
      decisionSourceId: profile.updateDecisionSourceId,
      releaseLine: profile.updateReleaseLine,
      flowStrategyId: resolveUpgradeFlowStrategy().id,
      autoCheckSchedulerId: schedulerId,
      profileId: profile.isReady ? profile.id : 'default',
      lastCheckResult,
      planRevision: lastDecided?.plan.planRevision,
      ...(pending && {
        pendingAttempt: {
          attemptId: pending.attemptId,
          action: pending.action,
          phase: pending.phase,
          targetVersion: pending.targetVersion,
          createdAt: pending.createdAt,
        },
      }),
      validationAlgorithms: ['size', 'sha512', 'md5', 'manifest', 'platform_signature'],
    });
  }

  /** Records a failed update for the next start, and reports it. */
  reportFailure(
    { code: errorCode, stage }: UpdaterFailure,
    message: string,
    update: {
      action: Installable['action'];
      toVersion: string;
      lastDecided: Decided | undefined;
    },
  ): void {
    const { action, toVersion, lastDecided } = update;
    const { getRunningVersion, track } = this.#options;
    const fromVersion = getRunningVersion();
    recordUpgradeFailure({ action, fromVersion, toVersion, stage, errorCode });
    track({
      event_type: 'upgrade_flow_failure',
      ...this.#describeContext(lastDecided),
      action,
      stage,
      validation_stage: stage,
      result: 'failure',
      from_version: fromVersion,
      to_version: toVersion,
      error_code: errorCode,
      ...(stage === 'download' && { download_error: classifyDownloadError(message) }),
    });
  }

  #describeContext(lastDecided: Decided | undefined) {
    const { profile, getAuthContext } = this.#options;
    const { edition, authRealm } = getAuthContext() ?? {};
    return {
      source_id: lastDecided?.sourceId ?? profile.updateDecisionSourceId,
      release_line: profile.updateReleaseLine,
      profile_id: profile.isReady ? profile.id : 'default',
      edition_tier: edition?.tier ?? 'unknown',
      edition_deployment: edition?.deployment ?? profile.deployment,
      auth_realm: authRealm ?? 'unknown',
      plan_id: lastDecided?.plan.planId,
      plan_revision: lastDecided?.plan.planRevision,
    };
  }
}
