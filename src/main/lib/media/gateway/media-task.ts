import { isRecord } from '#shared/json.ts';
import type { MediaKind } from '../capabilities.ts';
import { readErrorText } from '../errors.ts';

export interface MediaArtifactRef {
  url: string;
  fileName?: string;
  contentType?: string;
}

/** A task as the gateway describes it. */
export interface MediaTask {
  taskId: string;
  mediaType: MediaKind;
  operation?: string;
  model?: string;
  status: keyof typeof phases;
  progress?: number;
  artifacts: MediaArtifactRef[];
  error?: string;
  raw: Record<string, unknown>;
}

const phases = {
  pending: 'waiting',
  queued: 'waiting',
  processing: 'working',
  running: 'working',
  completed: 'succeeded',
  succeeded: 'succeeded',
  failed: 'failed',
  cancelled: 'cancelled',
  canceled: 'cancelled',
} as const;

export function phaseOf({ status }: MediaTask): (typeof phases)[MediaTask['status']] {
  return phases[status];
}

/** Reads a task from any of the forms that gateways answer with. An unknown status counts as "pending". */
export function parseTask(body: unknown, mediaType: MediaKind, fallbackTaskId = ''): MediaTask {
  const raw = isRecord(body) ? body : {};
  const info = isRecord(raw.task_info) ? raw.task_info : {};
  const id = raw.task_id ?? raw.id ?? info.id;
  const status = asText(raw.status ?? info.status) ?? '';
  return {
    taskId: typeof id === 'number' ? String(id) : (asText(id) ?? fallbackTaskId),
    mediaType:
      (['image', 'video', 'music'] as const).find((kind) => kind === raw.media_type) ?? mediaType,
    operation: asText(raw.operation),
    model: asText(raw.model),
    status: Object.hasOwn(phases, status) ? (status as MediaTask['status']) : 'pending',
    progress: [raw.progress, info.progress].find((value) => typeof value === 'number'),
    artifacts: parseArtifacts(raw),
    error: readErrorText(raw),
    raw,
  };
}

function parseArtifacts({
  artifacts,
  images,
  videos,
  audios,
}: Record<string, unknown>): MediaArtifactRef[] {
  return [artifacts, images, videos, audios].flat().flatMap((value) => {
    const entry: Record<string, unknown> = isRecord(value) ? value : { url: value };
    const url = asText(entry.url ?? entry.download_url ?? entry.video_url ?? entry.audio_url);
    return url
      ? { url, fileName: asText(entry.file_name), contentType: asText(entry.content_type) }
      : [];
  });
}

function asText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
