import type { EngineLaunchConfig } from '../availability/engine-manifest.ts';
import type { AcpUpdate } from '../events/acp-status-updates.ts';
import {
  type ChildRunStrategy,
  createChildRunStrategy,
  OPENCODE_CHILD_RUN_STRATEGY,
} from '../events/child-runs.ts';
import type { EngineModelEndpoint, EngineSessionConfig } from '../events/engine-session.ts';
import type { HarnessStorage } from '../harness-storage/harness-storage.ts';
import { prepareNuvikLaunch } from './engines/nuvik-launch.ts';
import type { EngineLaunch } from '../processes/engine-process.ts';
import type { InteractionCodecOptions } from './acp-interaction-codec.ts';
import { prepareCodexLaunch } from './engines/codex-launch.ts';
import { CodexUpdateReader } from './engines/codex-updates.ts';
import { openCodeModelName, prepareOpenCodeLaunch } from './engines/opencode-launch.ts';
import { OpenCodeUpdateReader } from './engines/opencode-updates.ts';

/** Translates an engine's dialect during one run. */
export interface UpdateReader {
  /** Returns the update in the standard form, or undefined to drop it. */
  read(update: AcpUpdate): AcpUpdate | undefined;
  /** Set if the updates showed that the run failed, whatever the response to the prompt says. */
  readonly errorText: string | undefined;
}

export type LaunchPreparation = Pick<
  EngineLaunch,
  'env' | 'resourceId' | 'processLaunchLimits' | 'release'
>;

/** Holds all that differs between ACP engines. */
export interface AcpEngineProfile {
  childRunStrategy: ChildRunStrategy;
  interactions?: InteractionCodecOptions;
  /** The engine runs a tool with the input that the response to its permission request carries. */
  acceptsUpdatedInput?: boolean;
  /** Inherited variables that start like this would reconfigure the engine, so they are dropped. */
  ownVariablePrefixes?: readonly string[];
  /** Writes the engine's configuration for one process. */
  prepareLaunch?: (
    config: EngineSessionConfig,
    storage: HarnessStorage,
    launchConfig: EngineLaunchConfig,
  ) => Promise<LaunchPreparation>;
  /** `prepareLaunch` configures the MCP servers, so the request that opens a session names none. */
  configuresMcpServers?: boolean;
  /** Returns the value that the session's "model" option must have. */
  modelOption?: (config: EngineSessionConfig) => string;
  createUpdateReader?: (model: EngineModelEndpoint) => UpdateReader;
  /** The engine starts programs that these entries of a project name, without asking. */
  projectPrograms?: {
    entries: readonly string[];
    searchedUpTo: 'filesystem-root' | 'repository-root';
  };
}

const standardProfile: AcpEngineProfile = {
  childRunStrategy: createChildRunStrategy(['agent', 'task'], 'agent-tool'),
};

const openCodeFiles = ['opencode.json', 'opencode.jsonc'];

const profiles: Partial<Record<string, AcpEngineProfile>> = {
  opencode: {
    childRunStrategy: OPENCODE_CHILD_RUN_STRATEGY,
    ownVariablePrefixes: ['OPENCODE_'],
    prepareLaunch: prepareOpenCodeLaunch,
    modelOption: ({ model }) => openCodeModelName(model),
    createUpdateReader: (model) => new OpenCodeUpdateReader(model),
    projectPrograms: {
      entries: [
        ...openCodeFiles,
        ...[...openCodeFiles, 'plugin', 'plugins', 'tool', 'tools'].map(
          (name) => `.opencode/${name}`,
        ),
      ],
      searchedUpTo: 'filesystem-root',
    },
  },
  codex: {
    ...standardProfile,
    ownVariablePrefixes: ['CODEX_', 'OPENAI_', 'MODEL_PROVIDER', 'DEFAULT_AUTH_REQUEST'],
    prepareLaunch: prepareCodexLaunch,
    configuresMcpServers: true,
    createUpdateReader: () => new CodexUpdateReader(),
    projectPrograms: {
      entries: ['.codex/config.toml', '.codex/hooks.json', '.codex/rules'],
      searchedUpTo: 'repository-root',
    },
  },
  vudivadaz: {
    ...standardProfile,
    interactions: { permissionQuestionToolNames: ['ask_user_question'] },
    acceptsUpdatedInput: true,
    ownVariablePrefixes: ['NUVIK_'],
    prepareLaunch: prepareNuvikLaunch,
  },
  zid: { ...standardProfile, interactions: { questionMethod: '_nuvikwork/question' } },
};

export function getAcpEngineProfile(engineId: string): AcpEngineProfile {
  return profiles[engineId] ?? standardProfile;
}
