const TLS_VERIFY_ENV_KEY = 'NODE_TLS_REJECT_UNAUTHORIZED';

/** Removes the verification switch in every letter case, then copies the baseline into the environment. */
function restoreTlsVerification(environment: NodeJS.ProcessEnv, baseline: NodeJS.ProcessEnv): void {
  for (const name of Object.keys(environment)) {
    if (name.toUpperCase() === TLS_VERIFY_ENV_KEY) delete environment[name];
  }
  Object.assign(environment, baseline);
}

/** Turns certificate verification on, whatever the environment said. */
export function enforceTlsVerification(environment: NodeJS.ProcessEnv): void {
  restoreTlsVerification(environment, { [TLS_VERIFY_ENV_KEY]: '1' });
}

/** Returns a copy of the environment for a child process, with certificate verification on. */
export function resolveTlsRuntimeEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const copy = { ...environment };
  enforceTlsVerification(copy);
  return copy;
}

/** Returns this process's environment in the form that child processes start from. */
export function getTlsBaselineProcessEnvironment(): NodeJS.ProcessEnv {
  return resolveTlsRuntimeEnvironment(process.env);
}
