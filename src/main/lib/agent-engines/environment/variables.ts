export type Environment = Record<string, string>;

export function definedVariables(environment: Readonly<NodeJS.ProcessEnv>): Environment {
  return Object.fromEntries(
    Object.entries(environment).filter(
      (entry): entry is [string, string] => entry[1] !== undefined,
    ),
  );
}
