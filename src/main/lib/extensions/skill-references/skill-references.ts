import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';

export interface SkillReferenceBinding {
  /** Is "nkapp:" and a name for an application's skill, and "host:" and a name for one of ours. */
  id: string;
  /** The engine knows the skill by this name. */
  runtimeName: string;
  sourceName: string;
}

export type AllowedSkills = 'all' | readonly string[];

const referencePattern = /^(?:(nkapp|host):)?([A-Za-z0-9][\w./-]*)$/;
const nkappRuntimeNamePattern = /^nkapp-[\w.-]+:([\w.-]+)$/;

export function parseSkillReference(reference: string) {
  const [, scope, name] = referencePattern.exec(reference) ?? [];
  return name === undefined ? undefined : { scope, name };
}

/** Returns the skill's own name if the runtime name is qualified with an application's skill plugin. */
function parseNkappSkillRuntimeName(runtimeName: string): string | undefined {
  return nkappRuntimeNamePattern.exec(runtimeName)?.[1];
}

/** A public reference names the application too, as in "nkapp:crm/export". */
function isPrivateApplicationSkill({ id }: SkillReferenceBinding): boolean {
  return id.startsWith('nkapp:') && !id.includes('/');
}

function createRuntimeSkillReferenceBindings(names: readonly string[]): SkillReferenceBinding[] {
  return names.map((runtimeName) => {
    const own = parseNkappSkillRuntimeName(runtimeName);
    const id = own ? `nkapp:${own}` : `host:${runtimeName}`;
    return { id, runtimeName, sourceName: own ?? runtimeName };
  });
}

/** Returns the one binding that the reference names. An application's skill shadows a host skill. */
export function resolveSkillReference(
  reference: string,
  bindings: readonly SkillReferenceBinding[],
): SkillReferenceBinding | undefined {
  const parsed = parseSkillReference(reference);
  if (!parsed) return undefined;
  const { scope, name } = parsed;
  if (scope !== 'host') {
    const exact = bindings.filter(({ id }) => id === `nkapp:${name}`);
    if (exact.length > 0) return single(exact);
    const named = bindings
      .filter(isPrivateApplicationSkill)
      .filter(({ sourceName }) => sourceName === name);
    if (named.length > 0 || scope === 'nkapp') return single(named);
  }
  return single(bindings.filter(({ id }) => id === `host:${name}`));
}

/** Returns the runtime name of a referenced skill. Throws `INVALID_INPUT` if the session may not use it. */
export function resolveMainSessionSkillReference(
  reference: string,
  allowed: AllowedSkills,
): string {
  const bindings = allowed === 'all' ? [] : createRuntimeSkillReferenceBindings(allowed);
  const bound = resolveSkillReference(reference, bindings)?.runtimeName;
  if (bound !== undefined && isSkillAllowed(allowed, bound)) return bound;
  if (allowed === 'all') {
    const parsed = parseSkillReference(reference);
    if (parsed && parsed.scope !== 'nkapp') return parsed.name;
    const isScoped = /^(?:builtin|host|nkapp):/.test(reference);
    if (!isScoped && !parseNkappSkillRuntimeName(reference)) return reference;
  }
  throw notDeclared('Skill', reference);
}

/** Throws `INVALID_INPUT` for the first skill or plugin that a restricted session may not use. */
export function assertMainSessionSkillNames(
  allowed: AllowedSkills,
  skillNames: readonly string[],
  pluginMentions: readonly string[],
): void {
  if (allowed === 'all') return;
  if (pluginMentions.length > 0) {
    throw invalidInput(
      "Plugin mentions are not declared by this session's Agent; select a declared Skill",
    );
  }
  for (const name of skillNames) {
    const { runtimeName } = parseSkillMentionReference(name);
    if (!allowed.includes(runtimeName)) throw notDeclared('Skill', runtimeName);
  }
}

export function isSkillAllowed(allowed: AllowedSkills, runtimeName: string): boolean {
  return allowed === 'all' || allowed.includes(runtimeName);
}

export function notDeclared(kind: 'Skill' | 'Subagent', name: string): AgentCapabilityError {
  return invalidInput(`${kind} ${JSON.stringify(name)} is not declared by this session's Agent`);
}

function invalidInput(message: string): AgentCapabilityError {
  return new AgentCapabilityError('INVALID_INPUT', message, { param: 'input' });
}

function single<Item>(items: readonly Item[]): Item | undefined {
  return items.length === 1 ? items[0] : undefined;
}
