import { Emitter } from '#shared/async/emitter.ts';
import type {
  CommandLineTool,
  CommandLineToolAction,
} from '#shared/cli-connectors/command-line-tool.ts';

export interface ListOptions {
  /** A tool that has not said by then which account it uses is "checking". `commandLineToolsChanged` fires later. */
  patienceMs?: number;
}

/** A tool that the current identity has, or could have. */
export interface ToolMention {
  /** Under this name messages mention the tool, such as "lark". */
  id: string;
  name: string;
  description?: string;
  /** What agents can type now. Empty if the tool is not installed or switched off. */
  commands: readonly string[];
  /** Returns the names of the skills that explain the tool. */
  listSkillNames: () => Promise<string[]>;
}

/** Manages command-line tools of one kind. Each call runs in the identity scope of its caller. */
export interface CommandLineToolOwner {
  list: (options?: ListOptions) => Promise<CommandLineTool[]> | CommandLineTool[];
  /** Answers from memory or with a few file system calls. */
  listMentions: () => Promise<ToolMention[]> | ToolMention[];
  /** Throws an error with a text for the user. A sign-in ends the call when it waits for the user. */
  run: (toolId: string, action: CommandLineToolAction) => Promise<void>;
}

/** Fires when a tool of any owner may read differently. */
export const commandLineToolsChanged = new Emitter();
