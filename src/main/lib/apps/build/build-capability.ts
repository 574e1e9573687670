import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppViewProjection } from '#shared/apps/views.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppLogStore } from '../logs/app-log-store.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { interruptUser } from '../views/operations/app-dialogs.ts';
import type { AppBuildJob, AppBuildJobs } from './build-jobs.ts';
import {
  type AppViewInstance,
  closeDevPreviewWithOwner,
  type PreviewViews,
  redactAppBuildLog,
} from './dev-preview.ts';
import { AppBuildError } from './errors.ts';
import { AppBuildInstallationBridge, type InstalledPackage } from './installation-bridge.ts';

const maxReadEntries = 200;

const jobSchema = z.strictObject({ jobId: z.uuid() });
const previewSchema = jobSchema.extend({ viewInstanceId: z.string().max(128) });
const startSchema = z.strictObject({
  appId: z.string(),
  version: z.string(),
  files: z.array(z.strictObject({ path: z.string(), content: z.string() })),
  mode: z.enum(['release', 'preview']).default('release'),
});

/** Where the call comes from, and so where a view opens. */
export interface CallPlace {
  /** The conversation beside which the calling view stands, or whose agent calls. */
  readonly subChatId: string;
  /** The page of the window that shows the owner. */
  readonly webContentsId?: number;
  /** The calling view. An agent has none, and then it is the application's view in the conversation. */
  readonly owner: AppViewInstance;
}

interface Deps {
  readonly getJobs: (owner: AppScope) => AppBuildJobs;
  readonly listInstalled: () => Promise<readonly InstalledPackage[]>;
  /** Has the window say what the package may do, and which application offers it. The user decides whether to install it. */
  readonly offerPackage: (file: string, appId: string) => Promise<void>;
  readonly views: PreviewViews & {
    readonly findPlace: (app: AppScope, context: CapabilityContext) => CallPlace | undefined;
    readonly open: (
      app: AppScope,
      viewId: string,
      place: CallPlace,
      context: CapabilityContext,
    ) => Promise<Pick<AppViewProjection, 'viewInstanceId'>>;
  };
  readonly logs: Pick<AppLogStore, 'read'>;
  readonly log: Pick<CategoryLogger, 'warn'>;
}

/** Lets applications build others, offer them to the user, and show previews of them. */
export function createBuildCapability({
  getJobs,
  listInstalled,
  offerPackage,
  views,
  logs,
  log,
}: Deps) {
  return async (
    { appId, installationId }: AppScope,
    operation: string,
    payload: unknown,
    context: CapabilityContext,
  ): Promise<unknown> => {
    const scope = { appId, installationId };
    const jobs = getJobs(scope);
    const findPlace = (): CallPlace => {
      const place = views.findPlace(scope, context);
      if (place) return place;
      const message = 'This works only beside a conversation with a view of the application';
      throw new AgentCapabilityError('NO_ACTIVE_APP_CONTEXT', message);
    };
    const bridge = new AppBuildInstallationBridge({
      jobs,
      listInstalled,
      assertCurrent: () => context.signal.throwIfAborted(),
      openView: (app, viewId) => views.open(app, viewId, findPlace(), context),
    });
    switch (operation) {
      case 'start': {
        const { mode, ...snapshot } = startSchema.parse(payload);
        return describeJob(await jobs.start(snapshot, mode));
      }
      case 'retrieve': {
        const job = await jobs.retrieve(jobSchema.parse(payload).jobId);
        return job ? describeJob(job) : null;
      }
      case 'install': {
        const job = await jobs.retrieve(jobSchema.parse(payload).jobId);
        if (job?.state !== 'succeeded') {
          throw new AppBuildError('APP_BUILD_INVALID', '构建尚未完成');
        }
        // The question takes over the window, so it has to follow from something that the user does there.
        findPlace();
        await interruptUser(appId, () => offerPackage(jobs.getArtifactPath(job), appId));
        return { requested: true };
      }
      case 'installation':
        return bridge.installation(jobSchema.parse(payload));
      case 'openInstalled':
        return bridge.openInstalled(jobSchema.parse(payload));
      case 'openPreview': {
        const { owner } = findPlace();
        const { app, opened } = await bridge.openPreview(jobSchema.parse(payload));
        const { viewInstanceId } = opened;
        const preview = { appId: app.appId, installationId: app.installationId, viewInstanceId };
        closeDevPreviewWithOwner(owner, preview, views, log);
        return { viewInstanceId };
      }
      case 'readPreviewLog': {
        const { jobId, viewInstanceId } = previewSchema.parse(payload);
        const app = await bridge.requirePreview({ jobId });
        const query = { appId: app.appId, installationId: app.installationId };
        const { entries } = await logs.read({ ...query, limit: maxReadEntries }, context.signal);
        return redactAppBuildLog(entries, viewInstanceId);
      }
      default:
        throw new AgentCapabilityError(
          'OPERATION_NOT_SUPPORTED',
          `Unknown request: builds.${operation}`,
        );
    }
  };
}

function describeJob({ jobId, appId, version, mode, state, failure }: AppBuildJob) {
  return { jobId, appId, version, mode, state, ...(failure !== undefined && { failure }) };
}
