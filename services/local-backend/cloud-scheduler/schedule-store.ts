import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { parseExactJson, toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import { writePrivateFile } from '../core/private-file.ts';

/** How many runs are kept for each schedule. */
const maxExecutions = 500;

const executionSchema = z.object({
  /** Also the key under which the run creates its session. */
  id: z.uuid(),
  scheduledAt: z.int(),
  status: z.enum(['running', 'completed', 'failed', 'missed']),
  startedAt: z.int().optional(),
  endedAt: z.int().optional(),
  /** Absent until the session is created. */
  sessionId: z.string().optional(),
  error: z.string().optional(),
  /** How many consecutive runs were missed, from this one on. */
  missedCount: z.int().positive().optional(),
});
export type Execution = z.infer<typeof executionSchema>;

const storedFileSchema = z.looseObject({ file_name: z.string(), jupa_id: z.string() });

/** What the user decides about a schedule. Fields that this version does not know are kept. */
export const definitionSchema = z.object({
  name: z.string().trim().min(1).max(200),
  description: z.string().max(2000).default(''),
  trigger: z.looseObject({ kind: z.string() }),
  target: z.looseObject({
    kind: z.literal('cloud_session'),
    payload: z.looseObject({
      delivery_mode: z.literal('isolated'),
      prompt: z.string().trim().min(1).max(100_000),
      mode: z.string().max(256).optional(),
      files: z.array(storedFileSchema).max(50).optional(),
    }),
  }),
});
export type Definition = z.infer<typeof definitionSchema>;

const scheduleSchema = definitionSchema.extend({
  id: z.uuid(),
  /** The identity that owns the schedule. */
  identityId: z.string(),
  status: z.enum(['active', 'paused']),
  createdAt: z.int(),
  updatedAt: z.int(),
  /** Each run that was due up to this time has its execution. */
  handledThrough: z.int(),
  /** The oldest is the first. */
  executions: z.array(executionSchema),
});
export type StoredSchedule = Readonly<z.infer<typeof scheduleSchema>>;

/** Stores each schedule with its runs in one file, so that both change together. */
export class ScheduleStore {
  readonly #folder: string;
  readonly #schedules = new Map<string, StoredSchedule>();

  constructor(folder: string) {
    this.#folder = path.join(folder, 'schedules');
    if (!existsSync(this.#folder)) return;
    for (const name of readdirSync(this.#folder)) {
      if (!name.endsWith('.json')) continue;
      const file = path.join(this.#folder, name);
      try {
        const schedule = scheduleSchema.parse(parseExactJson(readFileSync(file, 'utf8')));
        this.#schedules.set(schedule.id, schedule);
      } catch (error) {
        console.error(`Local services: ${file} is damaged; repair or delete it.`, error);
      }
    }
  }

  /** Returns all schedules, or those of one identity. The newest is the first. */
  list(identityId?: string): StoredSchedule[] {
    return Array.from(this.#schedules.values())
      .filter((schedule) => identityId === undefined || schedule.identityId === identityId)
      .sort((a, b) => b.createdAt - a.createdAt);
  }

  get(id: string): StoredSchedule | undefined {
    return this.#schedules.get(id);
  }

  save(schedule: StoredSchedule): StoredSchedule {
    const saved = { ...schedule, executions: schedule.executions.slice(-maxExecutions) };
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    writePrivateFile(this.#fileOf(schedule.id), toExactJson(saved));
    this.#schedules.set(schedule.id, saved);
    return saved;
  }

  delete(id: string): void {
    rmSync(this.#fileOf(id), { force: true });
    this.#schedules.delete(id);
  }

  #fileOf(id: string): string {
    return path.join(this.#folder, `${id}.json`);
  }
}
