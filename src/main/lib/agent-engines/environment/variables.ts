export type Environment = Record<string, string>;

const sensitiveName =
  /(?:^|_)(?:TOKEN|SECRET|PASSWORD|PASSWD|PAT|CREDENTIALS?|(?:API|ACCESS|PRIVATE|MODEL)_?KEY|TICKET)(?:_|$)/i;

export function definedVariables(environment: Readonly<NodeJS.ProcessEnv>): Environment {
  return Object.fromEntries(
    Object.entries(environment).filter(
      (entry): entry is [string, string] => entry[1] !== undefined,
    ),
  );
}

/** Returns a copy without the variables whose names say that they hold a secret. */
export function stripSensitiveKeys(environment: Readonly<Environment>): Environment {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => !sensitiveName.test(name)),
  );
}
