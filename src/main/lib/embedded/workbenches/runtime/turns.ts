import path from 'node:path';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { startedByApp } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import { listVadavorComponentSkills } from '#main/lib/extensions/skill-references/component-skills.ts';
import { VADAVOR_SKILL_PLUGIN_PREFIX } from '#main/lib/extensions/skill-references/component-skill-name.ts';
import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { SkillDefinition } from '#platform/agent-sdk/options.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { loadVadavorPackageContents } from '../packages/package-contents.ts';
import { workbenchRegistry } from '../packages/registry.ts';
import { turnPackages } from './active-workbench.ts';
import { createToolNameLookup } from './package-client.ts';
import { bindRovodizEdkHooksToSession, type RovodizEdkHookRegistry } from './sdk-hooks.ts';
import type { IdentityWorkbenchRuntime } from './workbench-runtime.ts';

const log = createCategoryLogger('Workbenches');

interface Deps {
  /** Returns the running packages of the turn's identity. */
  readonly getRuntime: () => Pick<IdentityWorkbenchRuntime, 'ensure' | 'find' | 'trackCalls'>;
  readonly hooks: Pick<RovodizEdkHookRegistry, 'resolve'>;
}

/** Gives the turns of a conversation the tools, instructions, skills and hooks of its workbench package. */
export function registerWorkbenchTurns(
  extensions: TurnExtensions,
  { getRuntime, hooks }: Deps,
): Dispose {
  const { workbenchPackages, policies, plugins, scopes, sessionHooks } = extensions;
  const disposals = [
    workbenchPackages.register(turnPackages),
    policies.register(async ({ workbench, ...policy }, { chatId }) => {
      // A package may hold what its user has written, which is not for the people of a chat platform.
      if (!workbench || policy.requester === 'guest') return policy;
      const { vadavorId } = workbench;
      const [{ revision }, { systemPrompt }] = await Promise.all([
        getRuntime()
          .ensure(vadavorId)
          .catch((cause: unknown) => {
            throw new CodedError('WORKBENCH_UNAVAILABLE', { cause });
          }),
        loadVadavorPackageContents(vadavorId),
      ]);
      const instructions = systemPrompt ? [neutralizeHostTags(systemPrompt)] : [];
      const steeredBy = workbenchRegistry.get(vadavorId)?.manifest.name ?? vadavorId;
      // Its words stay in the history when the task goes on without it, or as a copy.
      if (startedByApp.read(getChatRow(chatId)) === undefined)
        startedByApp.write(chatId, steeredBy);
      return {
        ...policy,
        systemPromptAppend: [...policy.systemPromptAppend, ...instructions],
        workbench: { vadavorId, revision },
        steeredBy,
      };
    }),
    plugins.register(({ policy: { workbench }, subChatId }) => async () => {
      if (!workbench) return { plugins: [], errorCount: 0 };
      const { vadavorId } = workbench;
      const [{ agents }, skills] = await Promise.all([
        loadVadavorPackageContents(vadavorId),
        listSkills(vadavorId),
      ]);
      for (const { file } of skills) {
        activeSkillDirectoryStore.activate(subChatId, path.dirname(file));
      }
      const name = VADAVOR_SKILL_PLUGIN_PREFIX + vadavorId;
      return { plugins: [{ name, agents, skills }], errorCount: 0 };
    }),
    sessionHooks.register(({ policy: { workbench }, subChatId }) => {
      const active = workbench && getRuntime().find(workbench.vadavorId);
      if (!active) return {};
      return bindRovodizEdkHooksToSession(hooks.resolve(workbench.vadavorId), {
        subChatId,
        toOwnToolName: createToolNameLookup(active),
        seesOtherTools: !active.reachesServers,
      });
    }),
    scopes.register((turn) => {
      const { vadavorId } = turn.policy.workbench ?? {};
      if (vadavorId === undefined) return () => {};
      const used = getRuntime().trackCalls(turn.subChatId);
      return () => {
        used.stop();
        logSummary(turn.subChatId, vadavorId, turn.finalStatus, used.toolNames);
      };
    }),
  ];
  return () => disposeAll(disposals);
}

async function listSkills(vadavorId: string): Promise<SkillDefinition[]> {
  const skills = await listVadavorComponentSkills(vadavorId, {
    findKit(id) {
      const found = workbenchRegistry.get(id);
      if (!found) return undefined;
      const { name, skills: declared } = found.manifest;
      return {
        manifest: {
          name,
          ...(declared && { skills: { enabled: declared.enabled, directory: declared.dir } }),
        },
        skillPluginName: VADAVOR_SKILL_PLUGIN_PREFIX + id,
        resolvePackageRoot: async () => found.directory,
      };
    },
    log,
  });
  return skills.map(({ name, runtimeName, description, path: file }) => ({
    name: runtimeName,
    aliases: [name],
    description,
    file,
  }));
}

/** Tells in the log whether a package is of use. A turn that has failed says nothing about that. */
function logSummary(
  subChatId: string,
  activeVadavorId: string,
  status: string | undefined,
  tools: ReadonlySet<string>,
): void {
  if (status === 'failed') return;
  const suffix = status === 'completed' ? '' : ' (aborted)';
  log.info(`VadaVor execution summary${suffix}`, {
    subChatId: subChatId.slice(-8),
    activeVadavorId,
    trackedToolTriggered: tools.size > 0,
    trackedToolNames: [...tools],
  });
}
