import { lazy } from '@trpc/server';
import { router } from './trpc.ts';

/** Combines the routers, one per file. Each loads with its first call. */
export const appRouter = router({
  agent: lazy(() => import('./agent.ts')),
  agents: lazy(() => import('./agents.ts')),
  agentTools: lazy(() => import('./agent-tools.ts')),
  agentLoopDebug: lazy(() => import('./agent-loop-debug.ts')),
  app: lazy(() => import('./app.ts')),
  artifactSpace: lazy(() => import('./artifact-space.ts')),
  auth: lazy(() => import('./auth.ts')),
  awareness: lazy(() => import('./awareness.ts')),
  chats: lazy(() => import('./chats.ts')),
  computerUse: lazy(() => import('./computer-use.ts')),
  cron: lazy(() => import('./cron.ts')),
  customModels: lazy(() => import('./custom-models.ts')),
  debug: lazy(() => import('./debug.ts')),
  embed: lazy(() => import('./embed.ts')),
  engines: lazy(() => import('./engines.ts')),
  external: lazy(() => import('./external.ts')),
  industryEditions: lazy(() => import('./industry-editions.ts')),
  knowledgeBase: lazy(() => import('./knowledge-base.ts')),
  localProjects: lazy(() => import('./local-projects.ts')),
  marketplace: lazy(() => import('./marketplace.ts')),
  mcp: lazy(() => import('./mcp.ts')),
  media: lazy(() => import('./media.ts')),
  files: lazy(() => import('./files.ts')),
  network: lazy(() => import('./network.ts')),
  deployment: lazy(() => import('./deployment.ts')),
  texts: lazy(() => import('./texts.ts')),
  pages: lazy(() => import('./pages.ts')),
  permissions: lazy(() => import('./permissions.ts')),
  plugins: lazy(() => import('./plugins.ts')),
  promptSuggestions: lazy(() => import('./prompt-suggestions.ts')),
  sandbox: lazy(() => import('./sandbox.ts')),
  security: lazy(() => import('./security.ts')),
  settings: lazy(() => import('./settings.ts')),
  skills: lazy(() => import('./skills.ts')),
});

export type AppRouter = typeof appRouter;
