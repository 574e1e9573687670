import path from 'node:path';
import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { registerCapabilityFamily } from '#main/lib/capabilities/capability-families.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { decideConnectorAccess } from '#main/lib/mcp/access/access-policy.ts';
import { getInProcessConnectors } from '#main/lib/mcp/lifecycle/start.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { registerAccountCommand } from '#main/lib/permissions/account-commands.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { registerCliTransport } from '../road/transports.ts';
import { commandLineToolsChanged } from '../tool-owner.ts';
import { ServiceTool, type ServiceToolDeps } from './service-tool.ts';
import { getToolSkills, type ToolSkill } from './tool-skills.ts';

const log = createCategoryLogger('CliConnectors');

type CommonDeps = 'mention' | 'skill' | 'createEnvironment' | 'isAllowed' | 'onChanged' | 'log';

interface Options extends Omit<ServiceToolDeps, CommonDeps> {
  /** The organisation's rules know the tool by this name. */
  source: 'lark' | 'wecom';
  skillFolder: string;
}

type FollowingTool = Partial<Pick<ServiceTool, 'stop' | 'reconcile'>>;

const followingTools = new Set<FollowingTool>();

/** Stops the tool whenever an identity leaves, and applies changed rules of the organisation, until disposed. */
export function endWithIdentity(tool: FollowingTool): Dispose {
  followingTools.add(tool);
  const forEach = async (work: (each: FollowingTool) => Promise<void> | undefined) => {
    await Promise.all(Array.from(followingTools, async (each) => work(each)));
  };
  getInProcessConnectors().register('command-line-tools', {
    discardAuthFlows: () => forEach((each) => each.stop?.()),
    reconcile: () => forEach((each) => each.reconcile?.()),
  });
  return () => void followingTools.delete(tool);
}

/** Creates a tool that ends when its identity leaves. */
export function createServiceTool(options: Options): ServiceTool {
  const { source, skillFolder, ...deps } = options;
  const tool = new ServiceTool({
    ...deps,
    mention: source,
    skill: createShippedSkill(skillFolder, `nuvikwork-${source}-cli-connector`),
    createEnvironment: buildEngineProcessEnv,
    isAllowed: () =>
      decideConnectorAccess(getMcpRuntime().executionPolicy.getSnapshot(), { source }, 'execute'),
    onChanged: () => commandLineToolsChanged.emit(),
    log,
  });
  endWithIdentity(tool);
  return tool;
}

/** Returns the skill of a tool that ships with the application. Its document names `installSource`. */
export function createShippedSkill(folderName: string, installSource: string): ToolSkill {
  const marks = { install_source: installSource };
  const shipped = path.join(applicationDirectory(), 'resources/cli-connectors/skills', folderName);
  return {
    install: () => getToolSkills().install(marks, new Map([[folderName, shipped]])),
    remove: () => getToolSkills().remove(marks),
    listNames: () => getToolSkills().listNames(marks),
  };
}

/** Lets agents use the tool in their shell, and manage it for the user. */
export function offerServiceTool(
  tool: ServiceTool,
  source: Options['source'],
  description: string,
): Dispose {
  const disposals = [
    registerAccountCommand(tool.command, () => t(`connector.builtin.${source}`)),
    registerCliTransport({
      toolName: `${source}_cli_bash`,
      description,
      readsInput: true,
      commands: () => tool.listCommands(),
      run: (invocation) => tool.execute(invocation),
    }),
    registerCapabilityFamily(async () => {
      const { ToolCapability } = await import('./tool-capability.ts');
      return new ToolCapability({ id: source, tool, log });
    }),
  ];
  return () => disposeAll(disposals);
}
