import * as z from 'zod';
import { filledText } from './server-fields.ts';

const optionalId = filledText.nullable().default(null);

/** Whose catalogue it is, and from which server. */
const scopeSchema = z.object({
  schemaVersion: z.literal(1),
  /** Equal for equal scopes. */
  scopeId: filledText,
  uid: filledText,
  organizationId: optionalId,
  teamId: optionalId,
  profileId: filledText,
  /** Of the local identity. */
  dataNamespace: filledText,
  channel: z.enum(['stable', 'canary', 'dev']),
  endpointId: filledText,
  endpointRegion: z.enum(['fixed', 'us', 'sg', 'jp']),
  /** The place in the application where the models are offered. */
  scene: filledText,
});

/** A catalogue on disk, in the records of the server: a newer version may find more in them. */
const envelopeSchema = z.object({
  schemaVersion: z.literal(1),
  scope: scopeSchema,
  catalogVersion: filledText,
  fetchedAt: z.iso.datetime(),
  /** When the server last said that it is still right. */
  confirmedAt: z.iso.datetime(),
  rawSceneMap: z.record(z.string(), z.array(z.record(z.string(), z.unknown()))),
  utilityRoutes: z.array(z.unknown()).optional(),
  subtaskModelKeys: z.record(z.string(), z.string()).optional(),
});

export type ModelCatalogScope = Readonly<z.output<typeof scopeSchema>>;
export type ModelCatalogEnvelope = Readonly<z.output<typeof envelopeSchema>>;

export function parseScope(value: unknown): ModelCatalogScope | undefined {
  return scopeSchema.safeParse(value).data;
}

/** Undefined for one that is damaged anywhere: half a catalogue is worse than none. */
export function parseEnvelope(value: unknown): ModelCatalogEnvelope | undefined {
  return envelopeSchema.safeParse(value).data;
}
