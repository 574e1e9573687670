import { AppProfile } from '#shared/profile/app-profile.ts';

/** "local": on this computer as the user. "vm" and "vzx" shut the commands in. */
export type ShellExecutionEnvironment = 'local' | 'vm' | 'vzx';

/**
 * Where the agent's commands run. What the organisation prescribes holds even where it cannot be had: the
 * commands are then refused, not run elsewhere.
 */
export function getShellExecutionEnvironment(): ShellExecutionEnvironment {
  return AppProfile.agent.sandboxExecutionEnvironment() ?? 'local';
}
