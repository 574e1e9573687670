import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { buildValues } from '#shared/build-values.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'sessionRecord',
    phase: 'core',
    wokenBy: 'event: the application ends, or runs out of memory',
    start: async () => (await import('./health/session-record.ts')).startSessionRecord(),
  },
  {
    name: 'turnTraces',
    phase: 'core',
    wokenBy: 'call: a turn, while a collector is named',
    after: ['accounts', 'chatSessions'],
    start: async () => (await import('./turn-traces/start.ts')).startTurnTraces(),
  },
  {
    name: 'turnUsage',
    phase: 'core',
    wokenBy: 'call: a turn, while usage data has a receiver',
    after: ['accounts', 'chatSessions'],
    start: async () => (await import('./turn-usage/start.ts')).startTurnUsage(),
  },
  {
    name: 'contextObservations',
    phase: 'turn',
    wokenBy: 'call: a turn, while a collector or analytics take its measurements',
    after: ['turnTraces'],
    start: async () => (await import('./context-observations/start.ts')).startContextObservations(),
  },
  {
    name: 'workbenchDelivery',
    phase: 'turn',
    wokenBy: 'call: a turn on a workbench',
    start: async () => (await import('./workbench-delivery/start.ts')).startWorkbenchDelivery(),
  },
  {
    name: 'agentTrajectoryLedger',
    phase: 'core',
    wokenBy: 'event: a step of a turn',
    after: ['chatSessions'],
    messages: {
      started: 'Agent trajectory ledger started',
      failed: 'Agent trajectory ledger initialization failed',
      failureLevel: 'warn',
    },
    start: async () => (await import('./trajectory/start.ts')).startTrajectoryLedger(),
  },
  {
    name: 'feedbackDeliveryRecovery',
    phase: 'post-window',
    wokenBy: 'row: feedback that has not arrived',
    start: async () => (await import('./feedback/start.ts')).startFeedbackDeliveryRecovery(),
  },
  {
    name: 'issueReports',
    phase: 'post-window',
    wokenBy: 'call: another program of the user reports a problem',
    async start() {
      const { desktopControlExtensions } =
        await import('#main/lib/app-connectors/desktop-control/extensions.ts');
      const load = async () => (await import('./feedback/issue-reports.ts')).createIssueReporter();
      return desktopControlExtensions.issueReporters.register({
        submit: async (report) => (await load()).submit(report),
        read: async (requestId) => (await load()).read(requestId),
      });
    },
  },
  {
    name: 'phoneFeedback',
    phase: 'post-window',
    wokenBy: 'call: feedback from a phone',
    async start() {
      const { remoteFeedbackReceivers } =
        await import('#main/lib/device-sync/mobile-remote/frames/interactions/remote-feedback.ts');
      return remoteFeedbackReceivers.register(async (...request) => {
        const { createPhoneFeedback } = await import('./feedback/phone-feedback.ts');
        await createPhoneFeedback()(...request);
      });
    },
  },
  {
    name: 'usageReports',
    phase: 'post-window',
    wokenBy: 'row: the address of a collector',
    after: ['accounts', 'tracking'],
    start: async () => (await import('./usage-reports/start.ts')).startUsageReports(),
  },
  {
    name: 'clientHealth',
    phase: 'post-window',
    wokenBy: 'time: once a day, and after a sign-in',
    after: ['accounts', 'tracking'],
    skipReason: () =>
      buildValues.isPackaged ? undefined : 'Client health skipped: not an installed package',
    async start() {
      const { getAuthManagerV2 } = await import('#main/auth/accounts.ts');
      const { startClientHealth } = await import('./health/client-health.ts');
      const auth = getAuthManagerV2();
      return startClientHealth(auth, auth.getUser() ? Date.now() : undefined).dispose;
    },
  },
  {
    name: 'clientInfoHeartbeat',
    phase: 'delayed',
    wokenBy: 'time: once a day, where a gateway is named',
    async start() {
      const { isModerationGatewayConfigured } = await import('./health/moderation-gateway.ts');
      if (!isModerationGatewayConfigured()) return undefined;
      return (await import('./health/client-info-heartbeat.ts')).startClientInfoHeartbeat();
    },
  },
  {
    name: 'remoteLogs',
    phase: 'delayed',
    wokenBy: 'event: the service asks for logs',
    start: async () => (await import('./archive/remote-logs/start.ts')).startRemoteLogs(),
  },
  {
    name: 'nodeReports',
    phase: 'idle',
    wokenBy: 'time: every start',
    start: async () => (await import('./health/fatal-artifacts.ts')).tidyNodeReports(),
  },
  {
    name: 'memoryWatch',
    phase: 'idle',
    wokenBy: 'time: memory runs short',
    start: async () => (await import('./memory-watch/memory-watch.ts')).watchMemory(),
  },
];
