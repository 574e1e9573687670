import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import { errorName } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

const log = createCategoryLogger('HostTools');

/** Opens a loaded skill's folder to the conversation's sandbox. It never blocks the call. */
export function createActiveSkillHook(
  subChatId: string,
  activate: (skill: string) => Promise<boolean>,
): HookCallback {
  return async ({ tool_input: input }) => {
    const skill = isRecord(input) ? String(input.skill) : '';
    const fields = { subChat: subChatId.slice(-8), skill };
    try {
      if (await activate(skill)) log.debug('Activated skill directory access for VZX', fields);
      else log.warn('Failed to resolve activated skill directory', fields);
    } catch (error) {
      log.warn('Failed to activate skill directory access for VZX', {
        ...fields,
        errorName: errorName(error),
      });
    }
    return {};
  };
}
