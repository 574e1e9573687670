import type { DesktopTask, DesktopTaskEvent } from './desktop-task.ts';

const maxEventBytes = 96 * 1024;
const maxLogEntries = 512;
const maxLogBytes = 256 * 1024;

/** Appends an event to the task's log. The oldest entries give way, and the sequence numbers go on. */
export function appendTaskEvent(task: DesktopTask, event: DesktopTaskEvent): void {
  const isTooLarge = Buffer.byteLength(JSON.stringify(event)) > maxEventBytes;
  const stored = isTooLarge
    ? { type: 'event.omitted', original_type: event.type, reason: 'payload_too_large' }
    : event;
  task.sequence += 1;
  const entry = { sequence: task.sequence, event: stored };
  task.events.push(entry);
  task.bytes += byteLength(entry);
  while (task.events.length > maxLogEntries || task.bytes > maxLogBytes) {
    task.bytes -= byteLength(task.events.shift()!);
  }
}

function byteLength(entry: DesktopTask['events'][number]): number {
  return Buffer.byteLength(JSON.stringify(entry));
}
