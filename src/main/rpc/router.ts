import { lazy } from '@trpc/server';
import { router } from './trpc.ts';

/** Combines the routers, one per file. Each loads with its first call. */
export const appRouter = router({
  agent: lazy(() => import('./agent.ts')),
  app: lazy(() => import('./app.ts')),
  auth: lazy(() => import('./auth.ts')),
  chats: lazy(() => import('./chats.ts')),
  customModels: lazy(() => import('./custom-models.ts')),
  debug: lazy(() => import('./debug.ts')),
  localProjects: lazy(() => import('./local-projects.ts')),
  mcp: lazy(() => import('./mcp.ts')),
  files: lazy(() => import('./files.ts')),
  settings: lazy(() => import('./settings.ts')),
  skills: lazy(() => import('./skills.ts')),
});

export type AppRouter = typeof appRouter;
