const verificationSwitch = 'NODE_TLS_REJECT_UNAUTHORIZED';

/** Turns the verification of certificates on, whatever the environment said, in any spelling. */
export function enforceTlsVerification(environment: NodeJS.ProcessEnv): void {
  for (const name of Object.keys(environment)) {
    if (name.toUpperCase() === verificationSwitch) delete environment[name];
  }
  environment[verificationSwitch] = '1';
}

/** The environment for a program that we start: a copy in which certificates are verified. */
export function resolveTlsRuntimeEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const copy = { ...environment };
  enforceTlsVerification(copy);
  return copy;
}

/** Our own environment as programs may have it; what is special to one of them is laid over it. */
export function getTlsBaselineProcessEnvironment(): NodeJS.ProcessEnv {
  return resolveTlsRuntimeEnvironment(process.env);
}
