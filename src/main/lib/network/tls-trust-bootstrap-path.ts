let bootstrapPath: string | undefined;

/** Records the script that worker threads must load before their own code. The first path stays. */
export function registerTlsTrustBootstrapPath(script: string): void {
  bootstrapPath ??= script;
}

/** Returns the script that sets up TLS trust in a worker thread, or undefined on HarmonyOS. */
export function getTlsTrustBootstrapPath(): string | undefined {
  return bootstrapPath;
}
