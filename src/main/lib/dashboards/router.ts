import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { dashboardIdSchema } from '#shared/dashboards/dashboard-id.ts';
import {
  dashboardCursorSchema,
  dashboardOrders,
  type OpenDashboard,
  refreshPlanSchema,
} from '#shared/dashboards/records.ts';
import { announceDashboard, onDashboardChanged, takeShownDashboard } from './dashboard-changes.ts';
import { type Dashboards, getInstance } from './dashboards.ts';
import {
  deleteDashboard,
  findDataFolder,
  pauseRefresh,
  readRefresh,
  refreshNow,
  removeRefresh,
  scheduleRefresh,
} from './refreshes.ts';
import { DashboardError } from './storage/errors.ts';
import { readDashboardThumbnail, writeDashboardThumbnail } from './storage/thumbnails.ts';

const idSchema = z.object({ id: dashboardIdSchema });
const coverSchema = idSchema.extend({ updatedAt: z.iso.datetime() });

/** Returns the dashboards of the window's identity. Throws "disabled" outside their edition. */
function open(): Dashboards {
  const dashboards = getInstance();
  dashboards.service.assertEnabled();
  return dashboards;
}

/** Forbids everything that a page could do besides showing itself. */
const exportPolicy = "default-src 'none'; style-src 'unsafe-inline'; img-src data:";

export const dashboardProcedures = router({
  list: identityProcedure
    .input(
      z.object({
        sort: z.enum(dashboardOrders).optional(),
        cursor: dashboardCursorSchema.nullish(),
      }),
    )
    .query(({ input }) => open().service.read(input)),

  get: identityProcedure.input(idSchema).query(({ input }) => readDashboard(input.id)),

  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream(onDashboardChanged, signal),
  ),

  /** Yields the dashboards that are to open beside a task, also those of the time before the subscription. */
  onShown: identityProcedure.input(z.object({ chatId: z.string() })).subscription(async function* ({
    input: { chatId },
    signal,
  }) {
    const changes = eventStream(onDashboardChanged, signal);
    const missed = takeShownDashboard(chatId);
    if (missed) yield missed;
    for await (const { showIn } of changes) {
      const shown = showIn === chatId ? takeShownDashboard(chatId) : undefined;
      if (shown) yield shown;
    }
  }),

  /** Yields the address of a dashboard's own page. */
  preview: identityProcedure
    .input(idSchema)
    .subscription(({ input, signal }) => open().preview.follow(input.id, signal)),

  /** Returns a picture of the dashboard as it was at that time, as a data URL, or null until a window has drawn it. */
  getCover: identityProcedure.input(coverSchema).query(async ({ input: { id, updatedAt } }) => {
    const png = await readDashboardThumbnail(open().repository, id, updatedAt);
    return png && `data:image/png;base64,${png.toString('base64')}`;
  }),
  saveCover: identityProcedure
    .input(coverSchema.extend({ png: z.base64() }))
    .mutation(({ input: { id, updatedAt, png } }) => {
      const bytes = Buffer.from(png, 'base64');
      const guard = guardCurrentIdentity();
      return writeDashboardThumbnail(open().repository, id, updatedAt, bytes, guard);
    }),

  rename: identityProcedure
    .input(idSchema.extend({ name: z.string().trim().min(1).max(200) }))
    .mutation(async ({ input: { id, name } }) => {
      const { repository } = open();
      await repository.updateSetting(id, { operation: 'set', key: 'name', value: name });
      announceDashboard({ id });
    }),
  delete: identityProcedure
    .input(idSchema)
    .mutation(({ input }) => deleteDashboard(open(), input.id)),

  scheduleRefresh: identityProcedure
    .input(refreshPlanSchema.extend({ ...idSchema.shape, seenInstructions: z.string() }))
    .mutation(async ({ input: { seenInstructions, ...plan } }) => {
      await scheduleRefresh(open(), plan, async (_task, instructions) => {
        // An agent may have changed them since the window has shown them.
        if (instructions !== seenInstructions) throw new DashboardError('conflict');
        return undefined;
      });
    }),
  pauseRefresh: identityProcedure
    .input(idSchema.extend({ isPaused: z.boolean() }))
    .mutation(({ input }) => pauseRefresh(open(), input.id, input.isPaused)),
  refreshNow: identityProcedure
    .input(idSchema)
    .mutation(({ input }) => refreshNow(open(), input.id)),
  removeRefresh: identityProcedure
    .input(idSchema)
    .mutation(({ input }) => removeRefresh(open(), input.id)),

  /** Saves a drawn dashboard as a web page that runs nothing. Returns its path, or null if the user cancels. */
  export: identityProcedure
    .input(z.object({ name: z.string(), head: z.string(), body: z.string() }))
    .mutation(async ({ input: { name, head, body }, ctx: { caller } }) => {
      const fileName = name.replaceAll(/[\\/:*?"<>|\p{Cc}]/gu, ' ').trim() || 'dashboard';
      const file = await getShell().dialogs.save(caller?.window ?? null, {
        name: `${fileName}.html`,
        title: t('desktop.saveAs'),
        filters: [{ name: 'HTML', extensions: ['html'] }],
      });
      if (file === null) return null;
      const policy = `<meta http-equiv="Content-Security-Policy" content="${exportPolicy}">`;
      const page = `<!doctype html>\n<html><head><meta charset="utf-8">${policy}${head}</head>${body}</html>\n`;
      await writeFile(file, page);
      return path.basename(file);
    }),
});

async function readDashboard(id: string): Promise<OpenDashboard> {
  const dashboards = open();
  const { repository, service } = dashboards;
  const item = await repository.get(id);
  const { status, createdAt, updatedAt } = item;
  const isReady = status === 'ready';
  const [{ name, taskId }, conversation, content] = await Promise.all([
    service.summarize(item),
    service.findConversation(item),
    isReady ? repository.content(item) : undefined,
  ]);
  const [folder, refresh] = await Promise.all([
    findDataFolder(repository, item),
    readRefresh(dashboards, taskId),
  ]);
  service.assertEnabled();
  return {
    id,
    name,
    status: status === 'deleted' ? 'deleting' : status,
    createdAt,
    updatedAt,
    ...(content && { content }),
    hasOwnPage: isReady && !content,
    chatId: conversation?.chatId ?? null,
    refresh,
    folder,
  };
}
