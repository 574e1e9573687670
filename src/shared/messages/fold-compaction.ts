import type { CompactionPart, CompactionStatus } from './assistant-parts.ts';
import type { SessionEventOf } from './session-events.ts';

type CompactionEvent = SessionEventOf<
  'context-compaction-updated' | 'context-compaction-summary-available'
>;

export function foldCompaction(part: CompactionPart, event: CompactionEvent): CompactionPart {
  const before = part.compaction ?? { status: 'in-progress', summary: [] };
  if (event.type === 'context-compaction-summary-available') {
    return { ...part, compaction: { ...before, summary: event.summary.map(asContent) } };
  }
  const compaction = { ...before, status: event.status };
  if (event.summary !== undefined) compaction.summary = (event.summary ?? []).map(asContent);
  if (event.errorText === null) delete compaction.errorText;
  else if (event.errorText !== undefined) compaction.errorText = event.errorText;
  if (event.metadata === null) delete compaction.metadata;
  else if (event.metadata !== undefined) compaction.metadata = event.metadata;

  const { errorText: _, ...rest } = part;
  return {
    ...rest,
    state: compactionState(event.status),
    compaction,
    ...(compaction.errorText !== undefined && { errorText: compaction.errorText }),
  };
}

function asContent(content: Record<string, unknown>): { content: Record<string, unknown> } {
  return { content };
}

function compactionState(status: CompactionStatus): CompactionPart['state'] {
  if (status === 'failed') return 'output-error';
  return status === 'completed' || status === 'cancelled' ? 'output-available' : 'call';
}
