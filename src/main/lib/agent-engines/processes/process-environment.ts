type Environment = Record<string, string | undefined>;

/** Carries the ticket with which the product's own command-line tools act as the user. */
export const CLI_IDENTITY_TICKET_ENV = 'NUVIKWORK_CLI_IDENTITY_TICKET';

/** Throws if the environment gives a reserved variable another value than the host does. */
export function assertReservedEnvironmentPrefixes(
  label: string,
  environment: Environment | undefined,
  hostEnvironment: Environment,
  reservedPrefixes: readonly string[],
  caseInsensitive: boolean,
): void {
  const fold = (name: string): string => (caseInsensitive ? name.toUpperCase() : name);
  const host = new Map(Object.entries(hostEnvironment).map(([name, value]) => [fold(name), value]));
  for (const [name, value] of Object.entries(environment ?? {})) {
    const isReserved = reservedPrefixes.some((prefix) => fold(name).startsWith(fold(prefix)));
    if (value === undefined || !isReserved || host.get(fold(name)) === value) continue;
    throw new Error(
      `engine process environment sets reserved host variable prefix for ${name} in ${label}`,
    );
  }
}

/** Returns the environment without the variables that match, whatever their letter case. */
export function omitVariables(
  environment: Environment,
  matches: (upperCaseName: string) => boolean,
): Environment {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => !matches(name.toUpperCase())),
  );
}
