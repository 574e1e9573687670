/** Writes the log entries of one module. The data must never contain a secret. */
export interface CategoryLogger {
  debug(message: string, data?: unknown): void;
  info(message: string, data?: unknown): void;
  warn(message: string, data?: unknown): void;
  error(message: string, data?: unknown): void;
}

export const silentLogger: CategoryLogger = {
  debug() {},
  info() {},
  warn() {},
  error() {},
};
