import type * as z from 'zod';
import { fieldsOf, metadataOf, textOf } from '#main/lib/agent-engines/events/wire-values.ts';
import {
  pagePublicationSchema,
  widgetPresentationSchema,
} from '#shared/cloud-tasks/cloud-records.ts';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';
import { parseJson } from '#shared/json.ts';
import { builtinServerName, builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { MEMORY_WRITE_TOOL_NAME } from '#shared/memory/memory-records.ts';
import { readWidgetTemplate } from '#shared/messages/tool-result-payloads.ts';
import { widgetInputSchema, widgetToolNames } from '#shared/messages/widgets.ts';

type ToolPart = Extract<TurnViewPart, { type: 'tool-invocation' }>;
type PlanEntry = Extract<TurnViewPart, { type: 'plan' }>['entries'][number];

const maxNameLength = 256;
const maxPlanBytes = 64 * 1024;
const engineRecords = ['TelkRunCC', 'claudeCode', 'claude_code'];
const awarenessFile =
  /^(?:(?:USER|MEMORY|AGENTS|SOUL|HEARTBEAT)\.md|memory\/\d{4}-\d{2}-\d{2}\.md)$/;
const planStates = new Map<unknown, PlanEntry['state']>([
  ['pending', 'pending'],
  ['in_progress', 'running'],
  ['completed', 'completed'],
]);

function safeName(value: unknown): string | undefined {
  const name = textOf(value);
  return name !== undefined && name.length <= maxNameLength && !/\p{Cc}/u.test(name)
    ? name
    : undefined;
}

/** Returns the tool's name from the metadata of a call. Returns undefined if engines disagree about it. */
export function cloudToolIdentity(toolCall: unknown): string | undefined {
  const metadata = metadataOf(toolCall) ?? {};
  const given = engineRecords
    .map((key) => fieldsOf(metadata[key]).toolName)
    .filter((name) => name !== undefined);
  if (Object.hasOwn(metadata, 'toolName')) {
    const name = safeName(metadata.toolName);
    return given.every((other) => other === name) ? name : undefined;
  }
  const names = new Set(given.flatMap((name) => safeName(name) ?? []));
  return names.size === 1 ? [...names][0] : undefined;
}

/** Returns the skill or connector that a call used, if any. */
export function remoteToolUsage(toolName: string, input: unknown): ToolPart['resourceUsage'] {
  const shortName = withoutBuiltinPrefix(toolName);
  if (shortName === 'nuvikwork_mcp_tool_call') {
    const called = safeName(fieldsOf(input).toolName);
    return called === undefined ? undefined : remoteToolUsage(called, undefined);
  }
  if (/^nuvikwork_mcp_tool_(?:list|get)$/.test(shortName)) return undefined;
  if (toolName === 'Skill') {
    const { skill, name } = fieldsOf(input);
    const skillName = safeName(skill) ?? safeName(name);
    return skillName === undefined ? undefined : { kind: 'skill', name: skillName };
  }
  if (shortName.startsWith('nk_') || /^mcp__(?:nk|builtin_devizovev)__/.test(toolName))
    return { kind: 'connector', name: 'devizovev_connector' };
  const fullName = shortName.startsWith('mcp__') ? shortName : toolName;
  const [, server, tool] = /^mcp__(.+?)__(.+)$/s.exec(fullName) ?? [];
  const [name, usedTool] = [safeName(server), safeName(tool)];
  if (name === undefined || usedTool === undefined) return undefined;
  if (name === builtinServerName) {
    if (/^(?:builtin_)?browser_/.test(usedTool))
      return { kind: 'connector', name: 'builtin_browser', tool: usedTool };
    if (usedTool.startsWith('dovri_') || usedTool === MEMORY_WRITE_TOOL_NAME) return undefined;
  }
  return { kind: 'connector', name, tool: usedTool };
}

/** Returns the memory file that a call has changed, if any. */
export function remoteAwarenessFile(
  toolName: string,
  input: unknown,
  result: unknown,
  path: unknown = fieldsOf(input).file_path,
): string | undefined {
  if (toolName === 'Write' || toolName === 'Edit')
    return typeof path === 'string' && awarenessFile.test(path) ? path : undefined;
  const shortName = withoutBuiltinPrefix(toolName);
  if (shortName !== MEMORY_WRITE_TOOL_NAME && shortName !== 'nuvikwork_memory_write')
    return undefined;
  const { success, date } = fieldsOf(typeof result === 'string' ? parseJson(result) : result);
  if (success !== true) return undefined;
  switch (fieldsOf(input).target) {
    case 'user':
      return 'USER.md';
    case 'memory':
      return 'MEMORY.md';
    case 'daily': {
      const file = `memory/${String(date)}.md`;
      return awarenessFile.test(file) ? file : 'memory/daily.md';
    }
    default:
      return undefined;
  }
}

/** Returns the widget that a finished call shows, if it is one. */
export function remoteWidget(
  toolName: string,
  rawInput: unknown,
  result: unknown,
): z.infer<typeof widgetPresentationSchema> | undefined {
  if (withoutBuiltinPrefix(toolName) !== widgetToolNames.show) return undefined;
  const input = widgetInputSchema.safeParse(rawInput).data;
  const html = input?.widget_code ?? readWidgetTemplate(result)?.template_html;
  if (!input || !html) return undefined;
  const { title, data } = input;
  return widgetPresentationSchema.safeParse({ title, html, ...(data !== undefined && { data }) })
    .data;
}

const publishCommand = /\bpublish\b/i;
const publicationMarker = '=== Published ===';

/** Returns the page that a command has published, if the agent publishes by itself. */
export function scriptPublication(
  toolName: string,
  input: unknown,
  result: unknown,
): z.infer<typeof pagePublicationSchema> | undefined {
  const { command } = fieldsOf(input);
  if (toolName !== 'Bash' || typeof command !== 'string' || !publishCommand.test(command))
    return undefined;
  const text = textOf(result) ?? '';
  const { exitCode = 0, stdout, stderr } = fieldsOf(parseJson(text));
  const output = [stdout, stderr].some((stream) => typeof stream === 'string')
    ? [stdout, stderr].filter((stream) => typeof stream === 'string').join('\n')
    : text;
  const start = output.lastIndexOf(publicationMarker);
  if (exitCode !== 0 || start === -1) return undefined;
  const report = output.slice(start + publicationMarker.length);
  const read = (name: string): string | undefined =>
    new RegExp(`^${name}:[ \\t]+(\\S+)[ \\t]*$`, 'm').exec(report)?.[1];
  const [url = '', version, deployment] = ['URL', 'Version', 'Deployment'].map(read);
  if (deployment === undefined || !URL.canParse(url)) return undefined;
  const { hostname: domain, username, password } = new URL(url);
  // Such an address looks like one of another site.
  if (username + password !== '') return undefined;
  return pagePublicationSchema.safeParse({ domain, url, version }).data;
}

/** Returns the steps of a to-do list. Returns undefined if one of them cannot be read or the list is too long. */
export function projectRemoteTodoEntries(input: unknown): PlanEntry[] | undefined {
  const { todos } = fieldsOf(input);
  if (!Array.isArray(todos)) return undefined;
  const entries: PlanEntry[] = [];
  let bytes = 0;
  for (const todo of todos) {
    const { content, status } = fieldsOf(todo);
    const text = typeof content === 'string' ? content.trim() : '';
    bytes += Buffer.byteLength(text);
    if (text === '' || bytes > maxPlanBytes) return undefined;
    entries.push({ text, state: planStateOf(status) });
  }
  return entries;
}

/** Returns the state of a plan's step from the status that the agent gives it. */
export function planStateOf(status: unknown): PlanEntry['state'] {
  return planStates.get(status) ?? 'unknown';
}

function withoutBuiltinPrefix(toolName: string): string {
  return toolName.startsWith(builtinToolPrefix)
    ? toolName.slice(builtinToolPrefix.length)
    : toolName;
}
