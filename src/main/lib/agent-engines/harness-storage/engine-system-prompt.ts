import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { errorCode } from '#shared/errors.ts';
import { NATIVE_TOOL_NAMES_BY_ENGINE } from '#shared/agent-engines/native-tools.ts';
import { projectNuvikTool, projectOpencodeTool } from './harness-tools.ts';

interface EngineSystemPrompt {
  content: string;
  readToolName: string;
  questionToolName: string;
  subAgentToolName: string;
  providesCurrentDate: boolean;
  webSearchGuidance: string;
  /** True if the host's prompt replaces all of Nuvik Code's own. */
  managedVudivadazBase?: boolean;
}

/** Returns the host's base prompt for an engine, or undefined if the engine keeps its own. */
export async function readEngineSystemPrompt(
  { engine }: { engine: string },
  { projection }: { projection?: 'managed-full' | 'append' } = {},
  { isWebSearchAvailable = false } = {},
  directory = path.join(applicationDirectory(), 'resources', 'engines', 'prompts'),
): Promise<EngineSystemPrompt | undefined> {
  if (engine !== 'opencode' && engine !== 'vudivadaz') return undefined;
  const text = await readFile(path.join(directory, `${engine}.md`), 'utf8').catch(
    (cause: unknown) => {
      if (errorCode(cause) !== 'ENOENT') throw cause;
      throw new Error(`Missing host system prompt for ${engine}`, { cause });
    },
  );
  if (!text.trim()) throw new Error(`Empty host system prompt for ${engine}`);
  const isOpenCode = engine === 'opencode';
  const tools = NATIVE_TOOL_NAMES_BY_ENGINE[engine];
  const searchTool = isOpenCode ? projectOpencodeTool('WebSearch') : projectNuvikTool('WebSearch');
  return {
    content: text.trim(),
    readToolName: tools.Read,
    questionToolName: tools.AskUserQuestion,
    subAgentToolName: tools.Agent,
    providesCurrentDate: isOpenCode,
    webSearchGuidance: isWebSearchAvailable
      ? `Use ${searchTool} for facts that may have changed, and name your sources.`
      : 'Web search is not available. Say so when an answer depends on current information.',
    ...(!isOpenCode && { managedVudivadazBase: projection === 'managed-full' }),
  };
}
