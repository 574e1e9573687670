import * as z from 'zod';

const layoutVersion = 1;
const defaultDockWidth = 420;

const moduleSchema = z.looseObject({
  id: z.string(),
  config: z.record(z.string(), z.unknown()).optional(),
});

const groupSchema = z.object({
  type: z.literal('group'),
  moduleIds: z.array(z.string()),
  activeModuleId: z.string().nullable(),
});

export const lowerHalfLayoutSchema = z.object({
  version: z.literal(layoutVersion),
  /** Null if the user has closed the group. */
  root: groupSchema.nullable(),
  chrome: z.object({
    showTabBar: z.boolean(),
    collapsible: z.boolean(),
    variant: z.literal('module'),
  }),
  dock: z.object({
    side: z.enum(['left', 'right']),
    isOpen: z.boolean(),
    sizePx: z.number(),
    initialSizePending: z.boolean(),
  }),
  modules: z.record(z.string(), moduleSchema),
});

export type LowerHalfModule = z.infer<typeof moduleSchema>;
export type LowerHalfLayout = z.infer<typeof lowerHalfLayoutSchema>;

/** Returns the layout with all modules in it. A stored layout that has them already is returned as it is. */
export function seedLowerHalfLayout(
  stored: LowerHalfLayout | undefined,
  modules: readonly LowerHalfModule[],
): LowerHalfLayout {
  if (!stored) return createLayout(modules);
  const missing = modules.filter(({ id }) => !Object.hasOwn(stored.modules, id));
  if (missing.length === 0) return stored;
  const { root } = stored;
  return {
    ...stored,
    root: root && { ...root, moduleIds: [...root.moduleIds, ...missing.map(({ id }) => id)] },
    modules: { ...stored.modules, ...recordsOf(missing) },
  };
}

function createLayout(modules: readonly LowerHalfModule[]): LowerHalfLayout {
  const moduleIds = modules.map(({ id }) => id);
  return {
    version: layoutVersion,
    root: { type: 'group', moduleIds, activeModuleId: moduleIds[0] ?? null },
    chrome: { showTabBar: modules.length > 1, collapsible: true, variant: 'module' },
    dock: { side: 'right', isOpen: true, sizePx: defaultDockWidth, initialSizePending: false },
    modules: recordsOf(modules),
  };
}

function recordsOf(modules: readonly LowerHalfModule[]): Record<string, LowerHalfModule> {
  return Object.fromEntries(modules.map((module) => [module.id, module]));
}
