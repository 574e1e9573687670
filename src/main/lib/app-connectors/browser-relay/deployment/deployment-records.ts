import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { DEPLOYMENT_METADATA_FILE } from './artifact.ts';

const journalSchema = z
  .strictObject({
    schemaVersion: z.literal(2),
    /** Whether a copy was installed when the replacement began. */
    hadTarget: z.boolean(),
    phase: z.enum(['preparing', 'switching', 'committed', 'cleaning']),
    /** Names the copy that was replaced, and whether it still exists. */
    recovery: z
      .strictObject({
        id: z.string().regex(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/),
        saved: z.boolean(),
      })
      .optional(),
  })
  .refine(({ phase, recovery }) => !recovery || phase === 'committed' || phase === 'cleaning');

const installSourceSchema = z.strictObject({
  installSourceId: z.uuid(),
  schemaVersion: z.literal(1),
});

const metadataSchema = z.looseObject({ relayKey: z.string().regex(/^[\da-f]{64}$/) });

/** Says how far the replacement of the installed copy has come. */
export type DeploymentJournal = z.infer<typeof journalSchema>;
export type InstallSourceState = z.infer<typeof installSourceSchema>;

export function parseDeploymentJournal(text: string): DeploymentJournal {
  const journal = readJson(text, 'Invalid deployment journal');
  const { data } = journalSchema.safeParse(journal);
  if (!data) throw new Error('Invalid deployment journal');
  return data;
}

export function parseInstallSourceState(text: string): InstallSourceState {
  const state = readJson(text, 'Install source state is invalid');
  if (!isRecord(state)) throw new Error('Install source state must be an object');
  const { data } = installSourceSchema.safeParse(state);
  if (!data) throw new Error('Install source state is invalid');
  return data;
}

/** Returns the content of the file that the application adds to a copy of the extension. */
export function createDeploymentMetadata(state: InstallSourceState): string {
  return JSON.stringify({ ...state, relayKey: randomBytes(32).toString('hex') });
}

export function parseDeploymentMetadata(text: string): InstallSourceState & { relayKey: string } {
  const { relayKey, ...state } = metadataSchema.parse(JSON.parse(text));
  return { ...parseInstallSourceState(JSON.stringify(state)), relayKey };
}

/** Returns the key by which the relay and the extension know each other. Only this user's programs can read it. */
export async function readRelayKey(extensionDirectory: string): Promise<string> {
  const file = path.join(extensionDirectory, DEPLOYMENT_METADATA_FILE);
  return parseDeploymentMetadata(await readFile(file, 'utf8')).relayKey;
}

function readJson(text: string, message: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new Error(message, { cause });
  }
}
