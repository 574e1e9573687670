import type { AppLinks } from '#main/lib/desktop/deep-links/routes.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AppAgentParticipant } from '../../host/app-host-service.ts';
import { AppSkillPackageStore, type PublicSkill } from '../../host/app-skill-store.ts';
import type { CaptureSession } from '../../host/desk-component-runtime.ts';
import type { AppCapability } from '../../host/runtime-source.ts';
import { runWithHostIdentityLease } from '../../identity/host-identity.ts';
import { type AppSchedules, connectSchedules } from '../schedules/connect-schedules.ts';
import { connectTurns } from './connect-turns.ts';
import { connectViews } from './connect-views.ts';
import type { AgentDeps } from './environment.ts';
import { openAgents, type OpenAgents } from './open-agents.ts';

/** What the host does for the code of applications that works with agents. */
export const agentCapabilityNames = [
  'agent',
  'content',
  'reminders',
  'scheduledTasks',
  'sessions',
  'skills',
] as const;

interface ConnectedAgents extends AppAgentParticipant {
  /** Serves one of `agentCapabilityNames` to the code of applications. */
  readonly serve: (
    name: (typeof agentCapabilityNames)[number],
    ...call: Parameters<AppCapability>
  ) => unknown;
  readonly startSchedules: AppSchedules['start'];
  /** Lets the agents of installed applications go on with what was waiting when the program ended. */
  readonly resumeWaiting: () => void;
  readonly links: AppLinks;
  readonly captureSession: CaptureSession;
  /** Returns the skills that the user's own agent has from an application. */
  readonly listSharedSkills: (appId: string) => Promise<readonly PublicSkill[]>;
  readonly dispose: AsyncDispose;
}

/** Connects the agents of an identity's applications. Their databases are opened at the first use. */
export function connectAgents(deps: AgentDeps): ConnectedAgents {
  const { host, lease, environment, log } = deps;
  let opened: OpenAgents | undefined;
  const skills = new AppSkillPackageStore({
    dataDirectory: deps.dataDirectory,
    readManagedSkills: host.readManagedSkillSource,
  });
  const open = (): OpenAgents => (opened ??= openAgents(deps, skills));
  /** Does nothing if no application has used its agent yet. */
  const end = async (work: (agents: OpenAgents) => Promise<void>): Promise<void> => {
    const agents = opened;
    if (!agents) return;
    try {
      await runWithHostIdentityLease(lease, () => work(agents));
    } catch (error) {
      log.warn('Failed to end the agents of an application', { error: errorMessage(error) });
    }
  };
  const schedules = connectSchedules({
    host,
    lease,
    databases: { forApp: (appId) => open().databases.forApp(appId) },
    environment: environment.schedules,
    extensions: environment.chats.extensions,
    openAgents: open,
    log,
  });
  const turns = connectTurns(deps, skills, open);
  const views = connectViews(deps, turns.policyDeps, open);
  const disposals = [
    views.dispose,
    turns.dispose,
    host.onWorkerEvent(({ event }) => {
      if (event.type !== 'worker.exit') return;
      void end(({ runtime }) => runtime.invalidateWorker(event.identity));
    }),
    host.onRuntimeChanged(({ app, isRunning }) => {
      if (!isRunning) void end(({ runtime }) => runtime.invalidateApplication(app.appId));
    }),
  ];
  return {
    serve: (name, ...call) =>
      runWithHostIdentityLease(lease, () =>
        name === 'scheduledTasks' ? schedules.serve(...call) : open().capabilities[name](...call),
      ),
    startSchedules: schedules.start,
    resumeWaiting() {
      for (const { appId } of host.listInstalled()) {
        const resume = async (): Promise<void> => {
          const { databases, responses } = open();
          if (databases.find(appId)) responses.ensureLifecycleLoaded(appId);
        };
        runWithHostIdentityLease(lease, resume).catch((error: unknown) => {
          const fields = { appId, error: errorMessage(error) };
          log.warn('Failed to resume the agents of an application', fields);
        });
      }
    },
    listSharedSkills: (appId) => skills.listPublic(appId),
    captureSession: views.captureSession,
    links: views.links,
    revokeQueuedInputs: (appId) =>
      end(async ({ tasks, responses }) => {
        await tasks.turns.revokeQueuedInputs(appId);
        await responses.endApplication(appId);
      }),
    removeMainAgent({ appId }) {
      opened?.tasks.turns.releaseApplication(appId);
      opened?.databases.release(appId);
    },
    async dispose() {
      disposeAll(disposals);
      await opened?.dispose();
    },
  };
}
