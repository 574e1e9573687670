import { isRecord } from '#shared/json.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';

/** The tools of the connectors that we give to tasks, by the names under which the agent knows them. */
const connectorTools: Readonly<Record<string, ToolDisplay>> = {
  mcp__pages__publish_page: { action: 'publishPage', icon: 'globe' },
  mcp__tasks__start_task: { action: 'startTask', icon: 'task' },
  mcp__tasks__schedule_task: { action: 'scheduleTask', icon: 'clock' },
  mcp__tasks__remove_schedule: { action: 'manageSchedules', icon: 'clock' },
  mcp__tasks__list_tasks: { action: 'checkTask', icon: 'task' },
  mcp__tasks__read_task: { action: 'checkTask', icon: 'task' },
  mcp__tasks__continue_task: { action: 'messageTask', icon: 'task' },
};

/** Says how to show a call of such a tool. Returns undefined for every other tool. */
export function displayConnectorCall(toolName: string, input: unknown): ToolDisplay | undefined {
  if (!Object.hasOwn(connectorTools, toolName)) return undefined;
  const name = isRecord(input) ? input.name : undefined;
  return { ...connectorTools[toolName], ...(typeof name === 'string' && { subject: name }) };
}
