import * as z from 'zod';
import { filledText } from './server-fields.ts';

const optionalId = filledText.nullable().default(null);

/** The identity and endpoint that a catalogue belongs to. */
const scopeSchema = z.object({
  schemaVersion: z.literal(1),
  /** A digest of the other fields and the endpoint's origin. */
  scopeId: filledText,
  uid: filledText,
  organizationId: optionalId,
  teamId: optionalId,
  profileId: filledText,
  /** The key of the local identity. */
  dataNamespace: filledText,
  channel: z.enum(['stable', 'canary', 'dev']),
  endpointId: filledText,
  endpointRegion: z.enum(['fixed', 'us', 'sg', 'jp']),
  /** The place in the application that offers the models. */
  scene: filledText,
});

/** The on-disk form of a snapshot. It keeps the raw records, so that a newer version can read more from them. */
const envelopeSchema = z.object({
  schemaVersion: z.literal(1),
  scope: scopeSchema,
  catalogVersion: filledText,
  fetchedAt: z.iso.datetime(),
  /** When the server last confirmed the data. */
  confirmedAt: z.iso.datetime(),
  rawSceneMap: z.record(z.string(), z.array(z.record(z.string(), z.unknown()))),
  utilityRoutes: z.array(z.unknown()).optional(),
  subtaskModelKeys: z.record(z.string(), z.string()).optional(),
});

export type ModelCatalogScope = Readonly<z.output<typeof scopeSchema>>;
type ModelCatalogEnvelope = Readonly<z.output<typeof envelopeSchema>>;

/** Returns undefined if any field is invalid. A damaged envelope is never repaired. */
export function parseEnvelope(value: unknown): ModelCatalogEnvelope | undefined {
  return envelopeSchema.safeParse(value).data;
}
