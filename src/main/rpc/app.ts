import path from 'node:path';
import * as z from 'zod';
import { listUsedPackages } from '#main/lib/config/licences.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { detectDmgMount, type DmgMount } from '#main/lib/desktop/disk-image.ts';
import {
  adoptSystemLanguage,
  followSystemLanguage,
  getLanguage,
  setApplicationLanguage,
} from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getRegionalLocale } from '#main/lib/desktop/system-languages.ts';
import { getLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { loadPageStorageKey } from '#main/lib/security/page-storage-key.ts';
import { noteFirstDrawing } from '#main/lib/system/lifecycle/first-drawing.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { SUPPORTED_APPLICATION_LANGUAGES } from '#shared/locale/languages.ts';
import { imChannelScreenEventSchema } from '#shared/tracking-events/im-channels.ts';
import { marketEventSchema } from '#shared/tracking-events/markets.ts';
import { pageEventSchema } from '#shared/tracking-events/page-events.ts';
import { WORKBENCH_EVENTS } from '#shared/tracking-events/workbench.ts';
import { publicProcedure, router } from './trpc.ts';

const folders = {
  data: getDeviceUserDataDir,
  logs: () => getLogger().getLogsDirectory(),
};

async function checkDmgMount(): Promise<DmgMount> {
  const mount = await detectDmgMount();
  if (mount.isDmgMount) {
    trackingService.track({
      event_type: WORKBENCH_EVENTS.DMG_MOUNT_DETECTED,
      exec_path: mount.execPath,
    });
  }
  return mount;
}

export const appProcedures = router({
  info: publicProcedure.query(() => ({
    version: getApplicationVersion(),
    language: getLanguage(),
    nodeVersion: process.versions.node,
    dataFolder: folders.data(),
    logsFolder: folders.logs(),
  })),
  /** Returns where the key of stored passwords is. The first call may have the system ask the user to unlock the keyring. */
  getKeyLocation: publicProcedure.query(() => getShell().secrets.strength),
  /** Lets the system ask once more whether the application may use the keyring. */
  retryKeyring: publicProcedure.mutation(() => {
    const { secrets } = getShell();
    secrets.retryKeyring();
    return secrets.strength;
  }),
  /** Returns the key with which earlier versions encrypted the drafts in the browser. */
  getStorageKey: publicProcedure.query(() =>
    loadPageStorageKey(path.join(folders.data(), 'page-storage.key'), getShell().secrets),
  ),
  /** Returns the locale of the system's dates and times, or null if only the browser knows it. */
  getRegionalLocale: publicProcedure.query(() => getRegionalLocale() ?? null),
  /**
   * Takes over the language of the page. `isChosen` is false while it follows the system, and `isStart` is true unless the
   * user has just decided so.
   */
  setLanguage: publicProcedure
    .input(
      z.object({
        language: z.enum(SUPPORTED_APPLICATION_LANGUAGES),
        isChosen: z.boolean(),
        isStart: z.boolean(),
      }),
    )
    .mutation(({ input: { language, isChosen, isStart } }) => {
      if (isChosen) setApplicationLanguage(language);
      else if (isStart) adoptSystemLanguage(language);
      else followSystemLanguage(language);
    }),
  /** The services that the first page does not need start after this. */
  noteFirstDrawing: publicProcedure.mutation(() => noteFirstDrawing()),
  openFolder: publicProcedure
    .input(z.object({ folder: z.enum(['data', 'logs']) }))
    .mutation(({ input }) => getShell().app.openPath(folders[input.folder]())),
  checkDmgMount: publicProcedure.query(checkDmgMount),
  trackPageEvent: publicProcedure
    .input(pageEventSchema)
    .mutation(({ input }) => trackingService.track({ ...input, tracking_kind: 'ui' })),
  trackMarketEvent: publicProcedure
    .input(marketEventSchema)
    .mutation(({ input }) => trackingService.track({ ...input, tracking_kind: 'ui' })),
  trackChannelEvent: publicProcedure
    .input(imChannelScreenEventSchema)
    .mutation(({ input }) => trackingService.track({ ...input, tracking_kind: 'ui' })),
  listUsedPackages: publicProcedure.query(() => listUsedPackages()),

  /** Emits the names of the running services, and again after each change. */
  services: publicProcedure.subscription(async function* ({ signal }) {
    const changes = eventStream(serviceRegistry.onChanged, signal);
    yield serviceRegistry.names;
    for await (const _change of changes) yield serviceRegistry.names;
  }),
});
