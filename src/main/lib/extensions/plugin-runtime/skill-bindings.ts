import { CodedError } from '#shared/errors.ts';

interface SkillBinding {
  id: string;
  runtimeName: string;
}

/**
 * Tells the model under which names it can load the skills that a message refers to. `resolve` returns the name
 * that the engine shows. Throws `PLUGIN_SKILL_UNAVAILABLE` if it shows none.
 */
export function renderPluginRuntimeSkillBindings(
  bindings: readonly SkillBinding[],
  resolve: (runtimeName: string) => string | undefined,
): string {
  if (bindings.length === 0) return '';
  const lines = bindings.map(({ id, runtimeName }) => {
    const shownName = resolve(runtimeName);
    if (shownName === undefined) {
      const message = `Skill runtime binding is unavailable: ${id}`;
      throw new CodedError('PLUGIN_SKILL_UNAVAILABLE', { message });
    }
    return JSON.stringify({ id, runtimeName: shownName });
  });
  return [
    'Runtime Skill bindings for the current Harness:',
    ...lines,
    'When invoking the Skill tool, use the exact runtimeName from these bindings. Resource references and plugin identities are not tool arguments.',
  ].join('\n');
}
