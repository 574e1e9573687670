import type { MessagePart } from '#shared/messages/parts.ts';
import { buildSteps, flattenSteps, stateOfStep, type Step } from './step.ts';

/** Tools that never change anything. Every other tool, including those of connectors, might. */
const readOnlyTools = new Set([
  'Agent',
  'AskUserQuestion',
  'Glob',
  'Grep',
  'Read',
  'Skill',
  'TaskOutput',
  'TaskText',
  'Thinking',
  'TodoWrite',
  'WebFetch',
  'mcp__nk-builtin__kb_search',
  'mcp__nk-builtin__memory_get',
  'mcp__nk-builtin__memory_search',
  'mcp__nk-builtin__nuvikwork_file_present_files',
  'mcp__nk-builtin__nuvikwork_mcp_tool_get',
  'mcp__nk-builtin__nuvikwork_mcp_tool_list',
  'mcp__nk-builtin__nuvikwork_mcp_tool_search',
  'mcp__nk-builtin__nuvikwork_artifact_show_link',
  'mcp__nk-builtin__nuvikwork_history_read',
  'mcp__nk-builtin__nuvikwork_media_read',
  'mcp__nk-builtin__nuvikwork_task_get',
  'mcp__nk-builtin__nuvikwork_task_list',
  'mcp__nk-builtin__nuvikwork_web_search',
]);

/** Returns the steps that changed something or may have. A command that failed half-way counts. */
export function findChanges(parts: readonly MessagePart[]): Step[] {
  return flattenSteps(buildSteps(parts)).filter((step) => {
    const { part } = step;
    if (!('toolCallId' in part) || readOnlyTools.has(part.toolName)) return false;
    const state = stateOfStep(step);
    // The file tools replace a file atomically, so a failed call has changed nothing.
    if (part.toolName === 'Write' || part.toolName === 'Edit') return state === 'done';
    return state !== 'denied' && state !== 'blocked' && state !== 'unanswered';
  });
}
