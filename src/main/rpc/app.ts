import * as z from 'zod';
import { listUsedPackages } from '#main/lib/config/licences.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { getLanguage, setLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getLogger } from '#main/lib/logging/logger.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { publicProcedure, router } from './trpc.ts';

const folders = {
  data: getDeviceUserDataDir,
  logs: () => getLogger().getLogsDirectory(),
};

export const appProcedures = router({
  info: publicProcedure.query(() => ({
    version: getApplicationVersion(),
    language: getLanguage(),
    nodeVersion: process.versions.node,
    dataFolder: folders.data(),
    logsFolder: folders.logs(),
  })),
  setLanguage: publicProcedure
    .input(z.object({ language: z.enum(['en', 'ja', 'pt-BR', 'zh', 'zh-HK', 'zh-TW']) }))
    .mutation(({ input }) => setLanguage(input.language)),
  openFolder: publicProcedure
    .input(z.object({ folder: z.enum(['data', 'logs']) }))
    .mutation(({ input }) => getShell().app.openPath(folders[input.folder]())),
  listUsedPackages: publicProcedure.query(() => listUsedPackages()),

  /** Emits the names of the running services, and again after each change. */
  services: publicProcedure.subscription(async function* ({ signal }) {
    const changes = eventStream(serviceRegistry.onChanged, signal);
    yield serviceRegistry.names;
    for await (const _change of changes) yield serviceRegistry.names;
  }),
});
