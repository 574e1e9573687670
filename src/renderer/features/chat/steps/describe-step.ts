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
import type { TextKey } from '#shared/locale/translate.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import { stateOfStep, type Step } from './step.ts';

export interface StepDescription {
  icon: LucideIcon;
  /** "Read", or "Reading" while it lasts and when it came to nothing. */
  action: string;
  /** What it was done to. */
  subject?: string;
  /** Of a thought, in milliseconds. */
  duration?: number;
}

type Input = Record<string, unknown>;

interface KnownTool {
  icon: LucideIcon;
  action: `chat.step.${string}` & TextKey;
  subject: (input: Input) => unknown;
}

const file = ({ file_path: path }: Input) => typeof path === 'string' && fileNameOf(path);

const knownTools: Partial<Record<string, KnownTool>> = {
  Thinking: { icon: Brain, action: 'chat.step.think', subject: () => undefined },
  TaskText: { icon: FileText, action: 'chat.step.report', subject: () => undefined },
  Bash: {
    icon: SquareTerminal,
    action: 'chat.step.run',
    subject: ({ description, command }) => description ?? command,
  },
  TaskOutput: { icon: SquareTerminal, action: 'chat.step.checkCommand', subject: () => undefined },
  TaskStop: { icon: SquareTerminal, action: 'chat.step.stopCommand', subject: () => undefined },
  Read: { icon: FileText, action: 'chat.step.read', subject: file },
  Write: { icon: FilePlus, action: 'chat.step.write', subject: file },
  Edit: { icon: FilePen, action: 'chat.step.edit', subject: file },
  Glob: {
    icon: FolderSearch,
    action: 'chat.step.findFiles',
    // "*.csv" tells people something; what only programs read stays in the details.
    subject: ({ pattern }) => /^(?:.*\/)?(\*?[^*?/{}[\]]{2,})$/.exec(String(pattern))?.[1],
  },
  Grep: { icon: FileSearch, action: 'chat.step.search', subject: ({ pattern }) => pattern },
  'mcp__nk-builtin__host_safe_delete': {
    icon: Trash2,
    action: 'chat.step.delete',
    subject: ({ paths }) =>
      Array.isArray(paths) && paths.map((path) => fileNameOf(String(path))).join(', '),
  },
  'mcp__nk-builtin__nuvikwork_file_present_files': {
    icon: FileText,
    action: 'chat.step.show',
    subject: ({ files }) =>
      Array.isArray(files) &&
      files.map((entry) => isRecord(entry) && fileNameOf(String(entry.path))).join(', '),
  },
  'mcp__nk-builtin__nuvikwork_mcp_tool_list': {
    icon: Plug,
    action: 'chat.step.findTools',
    subject: ({ keyword }) => keyword,
  },
  'mcp__nk-builtin__nuvikwork_mcp_tool_get': {
    icon: Plug,
    action: 'chat.step.findTools',
    subject: ({ toolName }) => toolName,
  },
  WebFetch: { icon: Globe, action: 'chat.step.openPage', subject: ({ url }) => url },
  Skill: { icon: Sparkles, action: 'chat.step.useSkill', subject: ({ skill }) => skill },
  Agent: { icon: Bot, action: 'chat.step.delegate', subject: ({ description }) => description },
  AskUserQuestion: {
    icon: MessageCircleQuestionMark,
    action: 'chat.step.ask',
    subject: ({ questions }) => {
      const [first] = Array.isArray(questions) ? (questions as unknown[]) : [];
      return isRecord(first) && first.question;
    },
  },
};

/** What failed in these was still at work; a file that could not be written was not written. */
const workers = new Set(['Bash', 'Agent']);

/** A step in a few words, for its line. */
export function describeStep(step: Step): StepDescription {
  const { part } = step;
  if (part.type === 'permission-result') {
    const action = t(part.approved ? 'chat.step.allowed' : 'chat.step.denied');
    return { icon: ShieldCheck, action, subject: part.command ?? part.toolName };
  }
  if (part.type === 'child-run') {
    const { description, name } = part.childRun;
    return { icon: Bot, action: t('chat.step.delegate'), subject: description ?? name };
  }
  const state = stateOfStep(step);
  const known = knownTools[part.toolName];
  if (!known) {
    const { toolName } = resolveHostMcpPermissionInvocation(part.toolName, readInput(part));
    const { icon, action, subject } = describeOtherTool({ ...part, toolName });
    if (state !== 'denied') return { icon, action, subject };
    return { icon, action: t('chat.step.denied'), subject: action };
  }
  const { icon, action, subject } = known;
  const text = subject(readInput(part));
  const isOver = state === 'done' || (state === 'failed' && workers.has(part.toolName));
  const { durationMs } = isRecord(part.output) ? part.output : {};
  return {
    duration: typeof durationMs === 'number' ? durationMs : undefined,
    icon,
    action:
      state === 'denied'
        ? t(part.toolName === 'AskUserQuestion' ? 'chat.step.skipped' : 'chat.step.denied')
        : t(isOver ? action : (`${action}.now` as TextKey)),
    subject: typeof text === 'string' ? text : undefined,
  };
}

/** "mcp__mail__search_messages" is "Search messages" of "mail". */
function describeOtherTool({ toolName, toolMetadata }: ToolPart): StepDescription {
  // Names that had to be changed for the model end in a digest.
  const names = toolName.replaceAll(/^mcp__(?:nk-builtin__)?|_[\da-f]{8}$/g, '').split('__');
  const name = (names.pop() ?? toolName).replaceAll(/[_-]+/g, ' ').trim();
  const action = toolMetadata?.title ?? name.charAt(0).toUpperCase() + name.slice(1);
  return { icon: Plug, action, subject: names.join(' ') || undefined };
}

/** Of a call whose input is still being written, the values that are complete. */
export function readInput({ input, inputText }: ToolPart): Input {
  if (isRecord(input)) return input;
  if (!inputText) return {};
  // What says most comes first, and the rest can be a whole document.
  const fields = inputText.slice(0, 1000).matchAll(/"(\w+)"\s*:\s*("(?:[^"\\]|\\.)*")/g);
  return Object.fromEntries(
    Array.from(fields, ([, name, value]) => [name, parseJson(value ?? '')]),
  );
}
