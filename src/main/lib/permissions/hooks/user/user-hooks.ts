import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { assertNotBlocked, type ProfileHooks } from '../profile-hooks.ts';
import { toSdkHookOutput } from '../plan/sdk-conversion.ts';
import { type CommandHookDeps, runCommandHooks } from './command-hooks.ts';
import { UserHookRunner } from './user-hook-runner.ts';
import { UserHookSettings } from './user-hook-settings.ts';

const log = createCategoryLogger('UserHooks');

let settings: UserHookSettings | undefined;

export function getUserHookSettings(): UserHookSettings {
  // The file lies with the application's data, which the sandbox closes to the agent.
  settings ??= new UserHookSettings({ getFile: () => getDevizovevPath('hooks.json'), log });
  return settings;
}

/** Returns a runner for the hooks that were in force when the turn's policy was resolved. */
export function prepareEngineUserSettingsHooks(session: {
  subChatId: string;
  cwd: string;
}): UserHookRunner {
  return new UserHookRunner({ ...session, ...readDeps() });
}

/** Runs the user's prompt hooks and returns their context for the model. Throws `PROMPT_REFUSED` if one blocks. */
export const checkPromptWithUserHooks: ProfileHooks['checkPrompt'] = async (
  { session_id: sessionId, cwd, prompt },
  signal,
) => {
  const invocation = {
    event: 'turn.preparing',
    sessionId,
    cwd,
    userMessage: prompt,
    signal,
  } as const;
  const decision = await runCommandHooks('UserPromptSubmit', invocation, readDeps());
  assertNotBlocked(toSdkHookOutput(decision), 'PROMPT_REFUSED', 'userHook');
  return decision.additionalContext ? [decision.additionalContext] : [];
};

function readDeps(): CommandHookDeps {
  return {
    configuration: getUserHookSettings().current,
    environment: process.env,
    runProgram,
    log,
  };
}
