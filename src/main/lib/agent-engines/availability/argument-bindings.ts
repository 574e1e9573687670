import { isRecord } from '#shared/json.ts';

/** Passes the value of an environment variable to an engine as a command-line argument. */
export interface ArgumentEnvironmentBinding {
  argument: string;
  environmentVariable: string;
}

/** Validates the bindings of a manifest entry. Throws an error that names the invalid field. */
export function parseArgumentEnvironmentBindings(
  engineId: string,
  value: unknown,
): ArgumentEnvironmentBinding[] | undefined {
  if (value === undefined) return undefined;
  const field = `本地引擎 manifest 中 ${engineId}.argumentEnvironmentBindings`;
  if (!Array.isArray(value)) throw new Error(`${field} 必须是数组`);
  return value.map((entry: unknown, index) => {
    if (!isRecord(entry)) throw new Error(`${field}[${index}] 必须是对象`);
    const { argument, environmentVariable } = entry;
    if (typeof argument !== 'string' || !argument.trim()) {
      throw new Error(`${field}[${index}].argument 必须是非空字符串`);
    }
    if (typeof environmentVariable !== 'string' || !/^[A-Za-z_]\w*$/.test(environmentVariable)) {
      throw new Error(`${field}[${index}].environmentVariable 非法`);
    }
    return { argument, environmentVariable };
  });
}

/** Returns the arguments of the bindings whose variables have a value. */
export function bindArguments(
  bindings: readonly ArgumentEnvironmentBinding[],
  environment: Readonly<Record<string, string | undefined>>,
): string[] {
  return bindings.flatMap(({ argument, environmentVariable }) => {
    const value = environment[environmentVariable];
    return value ? [argument, value] : [];
  });
}
