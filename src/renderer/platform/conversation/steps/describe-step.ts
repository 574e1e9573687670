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
} from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import { NETWORK_ACCESS_TOOL } from '#shared/mcp/tool-names.ts';
import { titleOfTool } from '#shared/mcp/tool-title.ts';
import { putDocumentFirst } from '#shared/office-skills.ts';
import { displayEarlierCall } from './earlier-tools.ts';
import type { Step, StepState } from './step.ts';
import { findToolIcon } from './tool-icons.ts';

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

interface EngineTool {
  icon: LucideIcon;
  action: StepAction<LabelKey>;
  subject: (input: Input) => unknown;
}

const file = ({ file_path: path }: Input) => typeof path === 'string' && fileNameOf(path);

/** The tools that the engines themselves bring. All others say how to show their calls. */
const engineTools = lookupTable<EngineTool>({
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
  WebFetch: { icon: Globe, action: 'openPage', subject: ({ url }) => url },
  [NETWORK_ACCESS_TOOL]: { icon: Globe, action: 'openPage', subject: ({ host }) => host },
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
});

/** A word that the shell passes on unchanged. */
const literal = String.raw`(?:"[^"$\x60\\]*"|'[^']*'|[\p{L}\p{M}\p{N}./@%+=:,_-])+`;
/** A call of a built-in office script, which the agent uses as its tool for documents. */
const documentCall = new RegExp(
  String.raw`node "?(?:[A-Za-z]:)?/[\w./@+ -]+/skills/(docx|xlsx|pptx|pdf)/scripts/\1\.mjs"?` +
    String.raw` (create|merge|edit|read|calculate|render)((?: ${literal})+)(?: 2>&1)?` +
    String.raw`(?: <<< ?${literal}| < ?${literal}| <<'(\w+)'(?: 2>&1)?\n(?:(?!\4\n).*\n)*\4)?[ \t]*(?:\n\s*|$)`,
  'guy',
);

/** Shows a command that only works on documents like the file tool that does the same. */
function asFileTool(toolName: string, input: Input): [string, Input] {
  const command = toolName === 'Bash' ? String(input.command) : '';
  const matches = Array.from(command.matchAll(documentCall));
  const calls = matches.map(([, , action = '', words = '']) => readDocumentCall(action, words));
  const isComplete = matches.map(([text]) => text).join('') === command;
  const known = calls.filter((call) => call !== undefined);
  // What the agent only reads says less than what it writes.
  const [tool] = known.find(([name]) => name !== 'Read') ?? known[0] ?? [];
  if (!tool || !isComplete || known.length < calls.length) return [toolName, input];
  const files = known.flatMap(([name, path]) => (name === tool ? fileNameOf(path) : []));
  return [tool, { file_path: Array.from(new Set(files)).join(', ') }];
}

/** Returns the file tool that does the same as a call, with its file, or undefined if there is none. */
function readDocumentCall(action: string, call: string): [tool: string, path: string] | undefined {
  const words = putDocumentFirst(
    Array.from(call.matchAll(new RegExp(literal, 'gu')), ([word]) => word.replaceAll(/["']/g, '')),
  );
  const option = words.findIndex((word) => /^--to(?:=|$)/.test(word));
  const copy = words[option]?.slice('--to='.length) || words[option + 1];
  if (option > 0 && copy && (action === 'edit' || /\.pdf$/i.test(copy))) return ['Write', copy];
  if (!words[0] || words[0].startsWith('-') || option > 0) return undefined;
  const tools: Record<string, string> = { create: 'Write', merge: 'Write', edit: 'Edit' };
  return [tools[action] ?? 'Read', words[0]];
}

/** Describes a step in a few words. Unexpected input never shows up in the result. */
export function describeStep({ part }: Step, state: StepState | 'waiting'): StepDescription {
  if (part.type === 'permission-result') {
    const asked = engineTools[part.toolName ?? '']?.action ?? 'run';
    const action = t(part.approved ? 'chat.step.allowed' : `chat.step.${asked}.request`);
    return { icon: ShieldCheck, action, subject: part.command || part.toolName };
  }
  if (part.type === 'child-run') {
    const { description, name } = part.childRun;
    return { icon: Bot, action: t('chat.step.delegate'), subject: description ?? name };
  }
  const invocation = resolveHostMcpPermissionInvocation(part.toolName, readInput(part));
  const [toolName, input] = asFileTool(invocation.toolName, invocation.toolInput);
  const tool = engineTools[toolName];
  if (!tool) return describeOtherTool(part, toolName, input, state);
  const subject = tool.subject(input);
  const output = isRecord(part.output) ? part.output : {};
  const isReplacement = part.toolName === 'Write' && output.type === 'update';
  const isInBackground = part.toolName === 'Bash' && input.run_in_background === true;
  const action = isInBackground ? 'runInBackground' : tool.action;
  return {
    icon: tool.icon,
    action: t(isReplacement ? 'chat.step.replaced' : `chat.step.${action}${tenseOf(state)}`),
    subject: typeof subject === 'string' ? subject : undefined,
    duration: typeof output.durationMs === 'number' ? output.durationMs : undefined,
  };
}

/** Names what a tool does, as its finished steps do. */
export function describeTool(toolName: string): string {
  const call = { toolCallId: toolName, toolName, state: 'output-available' } as const;
  const part: ToolPart = { type: `tool-${toolName}`, ...call };
  return describeStep({ key: toolName, part, children: [] }, 'done').action;
}

/** The past tense is only true of a step that finished. */
function tenseOf(state: StepState | 'waiting'): '' | '.now' | '.request' {
  if (state === 'done') return '';
  return state === 'running' ? '.now' : '.request';
}

/** Shows a call as its tool has asked. Without that, the label comes from the tool's name. */
function describeOtherTool(
  { display: own, toolMetadata }: ToolPart,
  toolName: string,
  input: Input,
  state: StepState | 'waiting',
): StepDescription {
  const display = own ?? displayEarlierCall(toolName, input);
  const icon = findToolIcon(display?.icon) ?? Plug;
  const key = `chat.step.${display?.action}${tenseOf(state)}`;
  if (display && t.has(key)) return { icon, action: t(key as LabelKey), subject: display.subject };
  if (display?.title) return { icon, action: display.title, subject: display.subject };
  // "mcp__mail__search_messages" becomes "Search messages" with the subject "mail". Names that were sanitised for the
  // model end in a digest.
  const names = toolName.replaceAll(/^mcp__(?:nk-builtin__)?|_[\da-f]{8}$/g, '').split('__');
  const action = toolMetadata?.title ?? titleOfTool(names.pop() ?? toolName);
  // They also have hyphens in place of spaces.
  return { icon, action, subject: names.join(' ').replaceAll('-', ' ') || undefined };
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
