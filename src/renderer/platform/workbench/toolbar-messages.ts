import * as z from 'zod';

// A viewer may belong to a third party, so each of its messages is accepted whole or not at all.

const label = z.string().max(256);
const identifier = z.string().max(4096);
const code = z.string().min(1).max(128);
const zoomFactor = z.number().positive().max(64);
const uuid = z
  .string()
  .regex(/^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i);

function areDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length;
}

const toolbarStateSchema = z.strictObject({
  version: z.literal(1),
  /** A viewer first offers its toolbar, and then hands it to the host. */
  owner: z.enum(['offer', 'host']),
  readOnlyLabel: label.optional(),
  zoom: z
    .strictObject({
      value: zoomFactor,
      levels: z.array(zoomFactor).max(16).refine(areDistinct),
      enabled: z.boolean(),
      /** Present if the viewer can fit the content to its size. */
      fitLabel: label.optional(),
      fitting: z.boolean().optional(),
    })
    .optional(),
  openEnabled: z.boolean(),
  openTargetsSource: z.literal('host').optional(),
  revealEnabled: z.boolean(),
  saveAsBudgetMs: z.int().nonnegative().max(660_000).optional(),
});

const openTargetsSchema = z
  .strictObject({
    apps: z
      .array(z.strictObject({ identifier, name: label, icon: z.string().max(131_072).nullish() }))
      .max(100),
    defaultAppIdentifier: identifier.nullish(),
    placement: z.literal('targets-first').optional(),
  })
  .refine(({ apps, defaultAppIdentifier }) => {
    const identifiers = apps.map((app) => app.identifier);
    const hasDefault = typeof defaultAppIdentifier === 'string';
    return areDistinct(identifiers) && (!hasDefault || identifiers.includes(defaultAppIdentifier));
  });

const preparationSchema = z
  .strictObject({
    operationId: uuid,
    state: z.enum([
      'preparing',
      'ready',
      'claimed',
      'consumed',
      'failed',
      'cancelled',
      'unknown',
      'expired',
    ]),
    preparationId: uuid.optional(),
    expiresAt: z.int().optional(),
    diskHash: z
      .string()
      .regex(/^sha256:[\da-f]{64}$/)
      .optional(),
    code: code.optional(),
  })
  .refine(
    ({ state, preparationId, expiresAt, diskHash }) =>
      state !== 'ready' || ![preparationId, expiresAt, diskHash].includes(undefined),
  );

const actionResultSchema = z.strictObject({
  registrationId: z.string().min(1),
  result: z.strictObject({
    operationId: z.string().min(1),
    documentKey: z.string().min(1),
    outcome: z.enum(['succeeded', 'cancelled', 'failed', 'unknown']),
    code: code.optional(),
    externalOpenPreparation: preparationSchema.optional(),
    openTargets: openTargetsSchema.optional(),
  }),
});

export type ViewerToolbarState = z.infer<typeof toolbarStateSchema>;
export type OpenTargets = z.infer<typeof openTargetsSchema>;
export type ExternalOpenPreparation = z.infer<typeof preparationSchema>;
export type ToolbarActionResult = z.infer<typeof actionResultSchema>['result'];

/** Each parser returns a copy of a valid message, and undefined for any other. */
function parserOf<Message>(schema: z.ZodType<Message>) {
  return (message: unknown): Message | undefined => schema.safeParse(message).data;
}

export const parseViewerToolbarState = parserOf(toolbarStateSchema);
export const parseToolbarActionResult = parserOf(actionResultSchema);
