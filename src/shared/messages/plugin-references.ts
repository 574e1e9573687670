import * as z from 'zod';

export const pluginCommandBindingSchema = z.object({
  commandId: z.string(),
  /** What stands after the slash in the message's text. */
  routeName: z.string(),
});

/** Identifies the plugin command that the user has chosen from the list. */
export type PluginCommandBinding = z.infer<typeof pluginCommandBindingSchema>;

const referenceSchema = z.object({
  type: z.literal('plugin-runtime-reference'),
  command: pluginCommandBindingSchema,
});

/** Returns the binding of a message that was written with a plugin's command, or undefined. */
export function findPluginCommandBinding(
  parts: readonly { type: string }[],
): PluginCommandBinding | undefined {
  const reference = parts.find(({ type }) => type === 'plugin-runtime-reference');
  return referenceSchema.safeParse(reference).data?.command;
}
