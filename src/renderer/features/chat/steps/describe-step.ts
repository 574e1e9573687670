import {
  Bot,
  Brain,
  FilePen,
  FilePlus,
  FileSearch,
  FileText,
  FolderSearch,
  Globe,
  type LucideIcon,
  MessageCircleQuestionMark,
  Plug,
  ShieldCheck,
  Sparkles,
  SquareTerminal,
  Trash2,
} from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import { titleOfTool } from '#shared/mcp/tool-title.ts';
import { agentToolSteps } from './agent-tool-steps.ts';
import type { Step, StepState } from './step.ts';

export interface StepDescription {
  icon: LucideIcon;
  /** "Wrote" when done, "Writing" while it runs, and "Write" in every other state. */
  action: string;
  /** The file, address or other target of the action. */
  subject?: string;
  /** The duration of a thinking step, in milliseconds. */
  duration?: number;
}

type Input = Record<string, unknown>;

type StepAction<Key> = Key extends `chat.step.${infer Action}.request` ? Action : never;

export interface KnownTool {
  icon: LucideIcon;
  /** A function tells apart what one tool does by its input. */
  action: StepAction<LabelKey> | ((input: Input) => StepAction<LabelKey>);
  subject: (input: Input) => unknown;
}

const file = ({ file_path: path }: Input) => typeof path === 'string' && fileNameOf(path);

const knownTools: Partial<Record<string, KnownTool>> = {
  ...agentToolSteps,
  Thinking: { icon: Brain, action: 'think', subject: () => undefined },
  TaskText: { icon: FileText, action: 'report', subject: () => undefined },
  Bash: {
    icon: SquareTerminal,
    action: 'run',
    subject: ({ description, command }) => description ?? command,
  },
  TaskOutput: { icon: SquareTerminal, action: 'checkCommand', subject: () => undefined },
  TaskStop: { icon: SquareTerminal, action: 'stopCommand', subject: () => undefined },
  Read: { icon: FileText, action: 'read', subject: file },
  Write: { icon: FilePlus, action: 'write', subject: file },
  Edit: { icon: FilePen, action: 'edit', subject: file },
  Glob: {
    icon: FolderSearch,
    action: 'findFiles',
    // Only a simple pattern such as "*.csv" is shown; a complex one stays in the details.
    subject: ({ pattern }) =>
      typeof pattern === 'string' && /^(?:.*\/)?(\*?[^*?/{}[\]]{2,})$/.exec(pattern)?.[1],
  },
  Grep: { icon: FileSearch, action: 'search', subject: ({ pattern }) => pattern },
  'mcp__nk-builtin__host_safe_delete': {
    icon: Trash2,
    action: 'delete',
    subject: ({ paths }) => listFileNames(paths),
  },
  'mcp__nk-builtin__nuvikwork_file_present_files': {
    icon: FileText,
    action: 'show',
    subject: ({ files }) => listFileNames(files),
  },
  'mcp__nk-builtin__nuvikwork_mcp_tool_list': {
    icon: Plug,
    action: 'findTools',
    subject: ({ keyword }) => keyword,
  },
  'mcp__nk-builtin__nuvikwork_mcp_tool_get': {
    icon: Plug,
    action: 'findTools',
    subject: ({ toolName }) => toolName,
  },
  WebFetch: { icon: Globe, action: 'openPage', subject: ({ url }) => url },
  Skill: { icon: Sparkles, action: 'useSkill', subject: ({ skill }) => skill },
  Agent: { icon: Bot, action: 'delegate', subject: ({ description }) => description },
  AskUserQuestion: {
    icon: MessageCircleQuestionMark,
    action: 'ask',
    subject: ({ questions }) => {
      const [first] = Array.isArray(questions) ? (questions as unknown[]) : [];
      return isRecord(first) && first.question;
    },
  },
};

/** Describes a step in a few words. Unexpected input never shows up in the result. */
export function describeStep({ part }: Step, state: StepState | 'waiting'): StepDescription {
  if (part.type === 'permission-result') {
    const action = t(part.approved ? 'chat.step.allowed' : 'chat.step.run.request');
    return { icon: ShieldCheck, action, subject: part.command ?? part.toolName };
  }
  if (part.type === 'child-run') {
    const { description, name } = part.childRun;
    return { icon: Bot, action: t('chat.step.delegate'), subject: description ?? name };
  }
  const { toolName, toolInput: input } = resolveHostMcpPermissionInvocation(
    part.toolName,
    readInput(part),
  );
  const known = knownTools[toolName];
  if (!known) return describeOtherTool({ ...part, toolName });
  const subject = known.subject(input);
  const output = isRecord(part.output) ? part.output : {};
  const isReplacement = part.toolName === 'Write' && output.type === 'update';
  const isInBackground = part.toolName === 'Bash' && input.run_in_background === true;
  const usualAction = typeof known.action === 'function' ? known.action(input) : known.action;
  const action = isInBackground ? 'runInBackground' : usualAction;
  // The past tense is only true of a step that finished.
  const tense = state === 'done' ? '' : state === 'running' ? '.now' : '.request';
  return {
    icon: known.icon,
    action: t(isReplacement ? 'chat.step.replaced' : `chat.step.${action}${tense}`),
    subject: typeof subject === 'string' ? subject : undefined,
    duration: typeof output.durationMs === 'number' ? output.durationMs : undefined,
  };
}

/** Joins the file names in a list of paths, or of objects with a path. */
function listFileNames(entries: unknown): string | undefined {
  if (!Array.isArray(entries)) return undefined;
  return entries
    .map((entry: unknown) => (isRecord(entry) ? (entry.file_path ?? entry.path) : entry))
    .filter((path) => typeof path === 'string')
    .map((path) => fileNameOf(path))
    .join(', ');
}

/**
 * Derives a label from the name: "mcp__mail__search_messages" becomes "Search messages" with the subject "mail".
 */
function describeOtherTool({ toolName, toolMetadata }: ToolPart): StepDescription {
  // Names that were sanitised for the model end in a digest.
  const names = toolName.replaceAll(/^mcp__(?:nk-builtin__)?|_[\da-f]{8}$/g, '').split('__');
  const action = toolMetadata?.title ?? titleOfTool(names.pop() ?? toolName);
  // Names that were sanitised have hyphens in place of spaces.
  return { icon: Plug, action, subject: names.join(' ').replaceAll('-', ' ') || undefined };
}

/** Returns a call's input. While it streams, returns the string fields that are complete. */
export function readInput({ input, inputText }: ToolPart): Input {
  if (isRecord(input)) return input;
  if (!inputText) return {};
  // Only the start is scanned: the identifying fields come first, and the rest can be a whole document.
  const fields = inputText.slice(0, 1000).matchAll(/"(\w+)"\s*:\s*("(?:[^"\\]|\\.)*")/g);
  return Object.fromEntries(
    Array.from(fields, ([, name, value]) => [name, parseJson(value ?? '')]),
  );
}
