import * as z from 'zod';
import { type ManagedAppAnnotation, validateAnnotation } from './annotation-records.ts';
import type { AnnotationOperation } from './annotation-rules.ts';

const annotation = z.custom<ManagedAppAnnotation>((value) => validateAnnotation(value, true));
const items = z.array(annotation);
const revision = z.int().nonnegative();
const version = z.int().min(1);
const id = z.string().min(1).max(256);
const nothing = z.strictObject({});

const sourceBinding = z.strictObject({ sourceId: id, generation: z.int().min(1) });

const changedAnnotations = z
  .array(z.strictObject({ annotationId: id, version }))
  .min(1)
  .refine((list) => new Set(list.map(({ annotationId }) => annotationId)).size === list.length);

const changeFields = {
  revision,
  items,
  sourceBinding: sourceBinding.optional(),
  sequence: z.int().min(1),
};
const change = z.discriminatedUnion('reason', [
  z.strictObject({ ...changeFields, reason: z.literal('synced'), detail: z.null() }),
  z.strictObject({
    ...changeFields,
    reason: z.enum(['added', 'updated', 'removed']),
    detail: z.strictObject({ annotations: changedAnnotations }),
  }),
  z.strictObject({
    ...changeFields,
    reason: z.literal('sent'),
    detail: z.strictObject({ annotations: changedAnnotations, sendId: z.string().min(1) }),
  }),
]);

interface OperationSchema {
  readonly direction: 'app-to-host' | 'host-to-app';
  readonly params: z.ZodType;
  readonly result: z.ZodType;
}

/** The requests of the annotation extension. */
export const annotationOperations = {
  snapshot: {
    direction: 'app-to-host',
    params: z.strictObject({ sourceId: z.string().max(256).optional() }),
    result: z.strictObject({ items, sourceBinding: sourceBinding.optional() }),
  },
  changed: {
    direction: 'host-to-app',
    params: z.strictObject({ revision, items, sourceBinding: sourceBinding.optional() }),
    result: nothing,
  },
  change: { direction: 'host-to-app', params: change, result: nothing },
  changeV2: { direction: 'host-to-app', params: change, result: nothing },
  activate: {
    direction: 'host-to-app',
    params: z.strictObject({ registrationVersion: version, annotationId: id, annotation }),
    result: nothing,
  },
  'activation-registration': {
    direction: 'app-to-host',
    params: z.strictObject({ registrationVersion: version, enabled: z.boolean() }),
    result: nothing,
  },
  update: {
    direction: 'app-to-host',
    params: z.strictObject({
      annotationId: id,
      expectedVersion: version,
      comment: z.string().max(16_384),
      _meta: z.record(z.string(), z.unknown()).optional(),
    }),
    result: z.strictObject({ items }),
  },
  remove: {
    direction: 'app-to-host',
    params: z.strictObject({ annotationId: id, expectedVersion: version }),
    result: z.strictObject({ items }),
  },
} satisfies Record<AnnotationOperation, OperationSchema>;
