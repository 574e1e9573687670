/** Writes the entries of one module. The data is anything that helps to find a fault; never a secret. */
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
