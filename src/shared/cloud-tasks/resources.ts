import * as z from 'zod';
import { hubResourceIdSchema } from '#shared/skill-hub/connector-records.ts';

export const cloudResourceKinds = ['skill', 'expert_kit', 'connector'] as const;
export type CloudResourceKind = (typeof cloudResourceKinds)[number];

const cloudResourceKeySchema = z.strictObject({
  kind: z.enum(cloudResourceKinds),
  id: hubResourceIdSchema,
});
export type CloudResourceKey = z.infer<typeof cloudResourceKeySchema>;

/** A resource that a message mentions, as it was listed when the user chose it. */
export const cloudResourceReferenceSchema = z.looseObject({
  key: cloudResourceKeySchema,
  /** The token that stands for it in the text. */
  serialized: z.string().min(1),
  /** Names the connector that the task cannot do without. */
  requiredConnectorKey: z.string().min(1).optional(),
});
export type CloudResourceReference = z.infer<typeof cloudResourceReferenceSchema>;

type Known = 'yes' | 'no' | 'unknown';

/** A skill, expert kit or connector that a background task can be given. */
export interface CloudResourceItem {
  key: CloudResourceKey;
  /** The name by which a task invokes it. */
  invocationName: string;
  label: string;
  description: string;
  /** The mention token, or "unavailable" if the resource cannot be mentioned. */
  serialized: string;
  installed: Exclude<Known, 'no'>;
  enabled: Known;
  authorized: Known;
  enterpriseAllowed: Known;
  selectability: Known;
  /** Why it cannot be chosen: "protocol" if its names do not fit into a mention. */
  reason?: 'unavailable' | 'protocol';
  canMention: boolean;
  source: CloudResourceKind;
  /** What a message has to send to mention it. */
  selection?: Omit<CloudResourceReference, 'key'>;
}

/** Tells whether the resources of one kind could be listed. */
export interface CloudResourceSource {
  status: 'ready' | 'unsupported' | 'error';
  /** Rises with each listing. It is 0 for a failed one. */
  generation: number;
  errorCode?: 'not-configured' | 'permission-denied' | 'protocol' | 'network';
}

export interface CloudResourceListing {
  items: CloudResourceItem[];
  sources: Record<CloudResourceKind, CloudResourceSource>;
  /** False if connectors can only be used as they are. */
  canChangeConnectors: boolean;
}
