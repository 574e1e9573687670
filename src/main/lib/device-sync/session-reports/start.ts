import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { runtimeServicesExtension } from '#shared/profile/strategies.ts';
import { reportReflections } from './report-reflections.ts';
import { reportTurns } from './report-turns.ts';
import { DesktopSessionReporter } from './session-reporter.ts';

const log = createCategoryLogger('SessionReports');

/** Returns whether the profile names a service that manages sessions, and does not forbid the reports. */
export function isSessionReportEnabled(): boolean {
  const { sessionMgmtEnabled } = runtimeServicesExtension.resolve();
  return sessionMgmtEnabled && AppProfile.agent.isDesktopSessionReportEnabled();
}

/** Reports conversations while the profile wants that. */
export function startSessionReports(): Dispose {
  let stop: Dispose | undefined;
  const follow = (): void => {
    if (isSessionReportEnabled() === (stop !== undefined)) return;
    stop?.();
    stop = undefined;
    if (!isSessionReportEnabled()) return;
    const reporter = new DesktopSessionReporter({ isEnabled: isSessionReportEnabled, log });
    const disposals = [
      reportTurns({ reporter, turnEvents: agentTurnEventStream, log }),
      reportReflections(reporter),
    ];
    stop = () => disposeAll(disposals);
  };
  const stopFollowing = AppProfile.onRuntimeChange(follow);
  follow();
  return () => {
    stopFollowing();
    stop?.();
  };
}
