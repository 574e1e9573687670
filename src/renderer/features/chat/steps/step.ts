import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { ChildRunPart, ToolPart } from '#shared/messages/assistant-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

type DecisionPart = Extract<MessagePart, { type: 'permission-result' }>;

/** Something the agent did, with what its helpers did for it. */
export interface Step {
  key: string;
  part: ToolPart | ChildRunPart | DecisionPart;
  children: readonly Step[];
}

export function buildSteps(parts: readonly MessagePart[]): Step[] {
  const steps: Step[] = [];
  const childrenOfCalls = new Map<string, Step[]>();
  for (const part of parts) {
    const children: Step[] = [];
    if (isToolPart(part)) {
      const siblings = childrenOfCalls.get(part.parentToolUseId ?? '') ?? steps;
      siblings.push({ key: part.toolCallId, part, children });
      childrenOfCalls.set(part.toolCallId, children);
    } else if (part.type === 'child-run') {
      const siblings = childrenOfCalls.get(part.childRun.parentToolCallId ?? '') ?? steps;
      siblings.push({ key: part.childRun.id, part, children });
    } else if (part.type === 'permission-result') {
      steps.push({ key: part.id, part, children });
    }
  }
  return steps;
}

export type StepState = 'running' | 'done' | 'failed' | 'denied' | 'interrupted';

const statesOfCalls = {
  'input-streaming': 'running',
  'input-available': 'running',
  'output-available': 'done',
  'output-error': 'failed',
  call: 'interrupted',
} as const;

export function stateOfStep({ part }: Step): StepState {
  if (part.type === 'permission-result') return part.approved ? 'done' : 'denied';
  if (part.type === 'child-run') {
    const { status, errorText } = part.childRun;
    if (errorText !== undefined) return 'failed';
    return /run|progress|pending/i.test(status) ? 'running' : 'done';
  }
  if (part.permission?.approved === false) return 'denied';
  const [, reason] = /^\[interaction\.([\w-]+)\]/.exec(part.errorText ?? '') ?? [];
  if (reason) return reason === 'cancelled' ? 'interrupted' : 'denied';
  return statesOfCalls[part.state];
}
