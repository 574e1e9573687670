import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import type {
  InstalledWorkbench,
  WorkbenchFile,
  WorkbenchInstallProgress,
  WorkbenchUpdate,
} from '#shared/workbenches/records.ts';
import { queryVadavorInstallStatus } from './packages/install/install-status.ts';
import { workbenchRegistry } from './packages/registry.ts';
import { packageVadavorToZipBuffer } from './packages/share-package.ts';
import type { WorkbenchPackage } from './packages/types.ts';
import { getWorkbenchServices } from './packages/workbench-services.ts';
import { runtimeProcedures } from './runtime/procedures.ts';

const vadavorId = z.string().min(1).max(128);
const taskId = z.string().min(1).max(128);
const one = z.object({ vadavorId });
const task = z.object({ taskId });
const mode = z.object({ modeId: z.string().min(1).max(128) });
const archive = z.object({ path: z.string().max(32_768) });
const installRequest = one.extend({ taskId, version: z.string().min(1).max(64) });

const packageProcedures = {
  /** Lists the installed packages. Without `waitForDiscovery`, those that are known so far. */
  getAll: identityProcedure
    .input(z.object({ waitForDiscovery: z.boolean().optional() }))
    .query(async ({ input }): Promise<InstalledWorkbench[]> => {
      const found = workbenchRegistry.init();
      if (input.waitForDiscovery === false) found.catch(() => {});
      else await found;
      return workbenchRegistry.list().map(toInstalledWorkbench);
    }),
  /** Fires after packages were installed, updated, removed or switched. */
  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream<void>(workbenchRegistry.onChanged, signal),
  ),
  setEnabled: identityProcedure
    .input(one.extend({ enabled: z.boolean() }))
    .mutation(({ input }) => workbenchRegistry.setEnabled(input.vadavorId, input.enabled)),
  getEnabled: identityProcedure.input(one).query(async ({ input }) => {
    await workbenchRegistry.init();
    return workbenchRegistry.get(input.vadavorId)?.enabled ?? false;
  }),
  /** Returns the package with which tasks of a kind begin, or null. */
  getActiveRovodizeForMode: identityProcedure.input(mode).query(async ({ input }) => {
    await workbenchRegistry.init();
    const found = findForMode(input.modeId).find(({ enabled }) => enabled);
    return found ? toInstalledWorkbench(found) : null;
  }),
  /** Returns whether a kind of task has a package of its own, even if it is switched off. */
  getModeAvailability: identityProcedure.input(mode).query(async ({ input }) => {
    await workbenchRegistry.init();
    return findForMode(input.modeId).length > 0;
  }),
  /** Maps each kind of task that has a package of its own to whether one is switched on. */
  getModeEnabledMap: identityProcedure.query(async (): Promise<Record<string, boolean>> => {
    await workbenchRegistry.init();
    const modes = workbenchRegistry
      .list()
      .flatMap(({ manifest }) => manifest.defaultWorkspaceModeIds ?? []);
    const isEnabled = (id: string) => findForMode(id).some(({ enabled }) => enabled);
    return Object.fromEntries(modes.map((id) => [id, isEnabled(id)]));
  }),
  queryInstallStatus: identityProcedure
    .input(z.array(one.extend({ targetVersion: z.string().optional() })).max(500))
    .query(({ input }) => queryVadavorInstallStatus(input, workbenchRegistry)),

  /** Returns what the market offers to the account. */
  queryMarket: identityProcedure
    .input(z.object({ ids: z.array(vadavorId).max(500).optional() }))
    .query(({ input }) => getWorkbenchServices().queryEffectiveWorkbenchesByIds(input.ids)),
  getUpdates: identityProcedure.query((): WorkbenchUpdate[] =>
    getWorkbenchServices().updates.candidates.map(({ updatable: _updatable, ...update }) => update),
  ),
  onUpdatesChanged: identityProcedure.subscription(({ signal }) =>
    eventStream<void>(getWorkbenchServices().updates.onChanged, signal),
  ),

  installVadavorFromUrl: identityProcedure
    .input(installRequest.extend({ stagedDownloadId: taskId.optional() }))
    .mutation(({ input }) => getWorkbenchServices().remote.installVadavorFromUrl(input)),
  cancelVadavorInstallDownload: identityProcedure
    .input(task)
    .mutation(({ input }) => getWorkbenchServices().remote.cancelInstallDownload(input.taskId)),
  onVadavorInstallProgress: identityProcedure.subscription(({ signal }) =>
    eventStream<WorkbenchInstallProgress>(getWorkbenchServices().progress.subscribe, signal),
  ),
  /** Downloads a package without installing it. `installVadavorFromUrl` takes the id. */
  stageVadavorDownload: identityProcedure
    .input(installRequest)
    .mutation(({ ctx, input }) =>
      getWorkbenchServices().remote.stageVadavorDownload(input, ctx.caller?.page),
    ),
  /** Waits for a staged download. Says what its package is, so that the user can decide about it. */
  inspectStagedVadavorDownload: identityProcedure
    .input(z.object({ downloadId: taskId }))
    .mutation(({ input }) => getWorkbenchServices().remote.inspectStagedVadavorDownload(input)),
  discardStagedVadavorDownload: identityProcedure
    .input(z.object({ downloadId: taskId }))
    .mutation(({ input }) => getWorkbenchServices().remote.discardStagedVadavorDownload(input)),

  /** Says what the package of an archive is, so that the user can decide about it. */
  inspectFile: identityProcedure
    .input(archive)
    .mutation(({ input }): Promise<WorkbenchFile> =>
      getWorkbenchServices().local.inspectLocalZip(input.path),
    ),
  /** Installs or updates the package of an archive. Throws if it may reach anything else than `access`. */
  installFromFile: identityProcedure
    .input(
      archive.extend({
        access: z.object({ servers: z.array(z.string()), apiPaths: z.array(z.string()) }),
        taskId: taskId.optional(),
      }),
    )
    .mutation(({ input: { path: zipPath, ...rest } }) =>
      getWorkbenchServices().local.installFromLocalZip({ zipPath, ...rest }),
    ),
  uninstall: identityProcedure
    .input(one)
    .mutation(({ input }) => getWorkbenchServices().local.uninstallVadavor(input)),
  /** Saves a package as an archive where the user says. Returns false if they say nowhere. */
  share: identityProcedure
    .input(one.extend({ modeId: z.string().optional() }))
    .mutation(async ({ ctx, input }) => {
      await workbenchRegistry.init();
      const found = workbenchRegistry.get(input.vadavorId);
      if (!found) throw new CodedError('VADAVOR_NOT_INSTALLED');
      const { directory: packageRoot } = found;
      const log = createCategoryLogger('Workbenches');
      const packed = await packageVadavorToZipBuffer({ packageRoot, ...input }, log);
      const window = ctx.caller?.window ?? null;
      const file = await getShell().dialogs.save(window, { name: packed.fileName });
      if (file === null) return false;
      await writeFileAtomic(file, packed.buffer, { mode: 0o644 });
      return true;
    }),
};

export const workbenchProcedures = router({ ...packageProcedures, ...runtimeProcedures });

function toInstalledWorkbench({ manifest, source, enabled }: WorkbenchPackage): InstalledWorkbench {
  const { id, name, version, description, nameZh, descriptionZh } = manifest;
  return { manifest: { id, name, version, description, nameZh, descriptionZh }, source, enabled };
}

function findForMode(modeId: string): WorkbenchPackage[] {
  return workbenchRegistry
    .list()
    .filter(({ manifest }) => manifest.defaultWorkspaceModeIds?.includes(modeId));
}
