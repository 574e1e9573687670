import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { connectResourceRouters } from '#main/lib/embedded/embedded-apps/resources/resource-calls.ts';
import { appRouter } from '#main/rpc/router.ts';

/** Lets embedded web applications use the procedures that pages use. */
export function connectEmbeddedApps(): void {
  const { skills, plugins, marketplace, mcp, auth } = appRouter.createCaller(() => ({
    expectedScope: requireChatIdentityScope(),
  }));
  connectResourceRouters({ skills, plugins, marketplace, mcp, auth });
}
