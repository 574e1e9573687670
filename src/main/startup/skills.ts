import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { MentionHook } from '#main/lib/chat-sessions/environment/turn-prepare.ts';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import { getIdentityExtensionStore } from '#main/lib/extensions/identity-extensions/identity-extension-store.ts';
import { getSkillCreationService } from '#main/lib/extensions/skill-creation/skill-creation-service.ts';
import { buildSkillInvocationHint } from '#main/lib/extensions/skill-references/invocation-hints.ts';
import { startBuiltinFindSkillsProvisioning } from '#main/lib/extensions/skills/defaults/find-skills-provisioning.ts';
import {
  getBuiltinFindSkillsMode,
  getSkillService,
} from '#main/lib/extensions/skill-management/skill-service.ts';
import { getSkillDirectoryWatcher } from '#main/lib/extensions/skill-management/skill-directory-watcher.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { type AsyncDispose, type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { findMentionTokens, parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** Sets up the builtin skills, follows changes to the skill folders, and tells turns of the skills they select. */
export function startSkills(): AsyncDispose {
  const skills = getSkillService();
  const watcher = getSkillDirectoryWatcher();
  const log = createCategoryLogger('Skills');
  const { extensions } = getChatSessions();
  const stopWatching = watcher.start();
  const disposals = [
    startBuiltinFindSkillsProvisioning({
      getBuiltinFindSkillsMode,
      initializeBuiltinDefaults: async (getMode) => {
        const isDone = await skills.builtins.initializeBuiltinDefaults(getMode);
        skills.announceChange();
        return isDone;
      },
      waitForBuiltinDefaults: () => skills.builtins.waitForBuiltinDefaults(),
      onRuntimeChange: AppProfile.onRuntimeChange,
      onIdentityCalibrated: getAuthManagerV2().onIdentityCalibrated,
      log,
    }),
    businessAdmission.onTaskExecutionResumed(() => {
      watcher.refreshSkillDirectoryWatcher().catch((error: unknown) => {
        log.warn('Failed to watch the skill folders again', { error: errorMessage(error) });
      });
      skills.announceChange();
    }),
    getIdentityExtensionStore().onChanged(() => skills.announceChange()),
    extensions.inputAcceptors.register((params) => {
      watcher.announcePendingChange();
      return params;
    }),
    extensions.mentionHooks.register(hintAtSelectedSkills),
    followSkillCreation(),
  ];
  return async () => {
    disposeAll(disposals);
    await stopWatching();
  };
}

function followSkillCreation(): Dispose {
  const creations = getSkillCreationService();
  const { extensions, queue, sessions } = getChatSessions();
  const disposals = [
    extensions.inputAcceptors.register(creations.accept),
    extensions.scopes.register(async (turn, params) => {
      const creationId = params && (await creations.activate(params));
      return () => {
        if (creationId) creations.finishTurn(turn, creationId, turn.finalStatus);
      };
    }),
    queue.onInputsDiscarded(({ subChatId, items }) => {
      const isBusy = sessions.getRunningTurn(subChatId) !== undefined;
      for (const item of items) creations.discardInput(item, item.id, isBusy);
    }),
  ];
  return () => disposeAll(disposals);
}

/** Tells the agent to load the skills that the message mentions. Skills of plugins bring their own hint. */
const hintAtSelectedSkills: MentionHook = async ({ parts }) => {
  const texts = parts.map((part) => (part.type === 'text' && !part.literal ? part.text : ''));
  const names = findMentionTokens(texts.join('\n'))
    .filter(({ kind }) => kind === 'skill')
    .map(({ body }) => parseSkillMentionReference(body))
    .filter(({ pluginSkillId }) => pluginSkillId === undefined)
    .map(({ runtimeName }) => runtimeName);
  const hints = Array.from(new Set(names), (name) =>
    neutralizeHostTags(buildSkillInvocationHint(name)),
  );
  return hints.length > 0 ? { reminderText: hints.join('\n') } : {};
};
