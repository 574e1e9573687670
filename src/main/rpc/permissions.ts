import { assessOpenToolBudget } from '#main/lib/agent-engines/auxiliary/tool-budget.ts';
import { getCommandIntents } from '#main/lib/agent-engines/hidden-turns/permission-models.ts';
import { getRecommended } from '#main/lib/mcp/markets/recommended/recommended.ts';
import { getUserHookSettings } from '#main/lib/permissions/hooks/user/user-hooks.ts';
import { openInteractionSchema } from '#shared/chat-session/interactions.ts';
import { subChatSchema } from '#shared/chat-session/turn-queue.ts';
import { listedPermissions } from '#shared/mcp/recommended.ts';
import { identityProcedure, router } from './trpc.ts';

export const permissionsProcedures = router({
  /** The explanation also reaches every window with the pending interaction. */
  explainCommand: identityProcedure
    .input(openInteractionSchema.extend(subChatSchema.shape))
    .query(({ input }) => getCommandIntents().explain(input)),
  /** Returns a model's view of whether the turn makes progress, or "" if there is none. */
  assessToolBudget: identityProcedure
    .input(openInteractionSchema.extend(subChatSchema.shape))
    .query(({ input }) => assessOpenToolBudget(input)),
  /** Returns what the operating system allows the application. */
  checkAll: identityProcedure.query(async () => {
    const results = await Promise.all(
      listedPermissions.map(async (kind) => [kind, await getRecommended().checkPermission(kind)]),
    );
    return { results: Object.fromEntries(results) as Record<string, boolean> };
  }),
  getUserHooks: identityProcedure.query(async () => {
    const settings = getUserHookSettings();
    const { hooks, readFailed = false } = await settings.reload();
    const count = Object.values(hooks)
      .flat()
      .flatMap((group) => group.hooks).length;
    return { file: settings.file, count, readFailed };
  }),
});
