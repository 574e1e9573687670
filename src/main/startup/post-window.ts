import { type DeepLinks, deepLinks } from '#main/lib/desktop/deep-links/deep-links.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { StartupRunner } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { errorMessage } from '#shared/errors.ts';
import { openPackages } from './opened-packages.ts';

const idlePhaseDelayMs = 3000;

interface Deps {
  links: Pick<DeepLinks, 'findIn' | 'handleDeepLink' | 'markReady'>;
  argv: readonly string[];
  whenAuthorized: () => Promise<void>;
}

/** Starts everything that needs the main window. The delayed tasks also wait for a signed-in user. */
export async function initPostWindowServices(
  runner: Pick<StartupRunner, 'run'>,
  { links, argv, whenAuthorized }: Deps = {
    links: deepLinks,
    argv: process.argv,
    whenAuthorized: async () =>
      (await import('#main/auth/startup-authorization.ts')).waitForStartupAuthorization(),
  },
): Promise<void> {
  const started = runner.run('post-window');
  const { BuiltinToolRegistry } =
    await import('#main/lib/host-tools/registry/builtin-tool-registry.ts');
  BuiltinToolRegistry.getInstance().expectTools(started);
  whenAuthorized().then(
    () => runner.run('delayed'),
    (error: unknown) => {
      const data = { error: errorMessage(error) };
      createCategoryLogger('StartupTasks').error('Failed to schedule the delayed tasks', data);
    },
  );
  const link = links.findIn(argv);
  if (link) await links.handleDeepLink(link, 'startup-argv');
  await links.markReady();
  await openPackages(argv.slice(1), process.cwd(), 'startup');
  setTimeout(() => void runner.run('idle'), idlePhaseDelayMs).unref();
}
