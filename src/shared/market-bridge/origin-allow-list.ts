/** The origins whose pages may call the application. */
export class OriginAllowList {
  #allowed: ReadonlySet<string> = new Set();

  constructor(origins: readonly string[]) {
    this.updateAllowedOrigins(origins);
  }

  static normalize(origin: string): string {
    return origin.replace(/(?<!\/)\/+$/, '').toLowerCase();
  }

  isAllowed(origin: string): boolean {
    const normalized = OriginAllowList.normalize(origin);
    return normalized !== '' && this.#allowed.has(normalized);
  }

  updateAllowedOrigins(origins: readonly string[]): void {
    this.#allowed = new Set(origins.map((origin) => OriginAllowList.normalize(origin)));
  }
}
