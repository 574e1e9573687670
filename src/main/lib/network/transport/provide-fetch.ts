import { FormData } from 'undici/lib/web/fetch/formdata.js';
import { Headers } from 'undici/lib/web/fetch/headers.js';
import { fetch } from 'undici/lib/web/fetch/index.js';
import { Request } from 'undici/lib/web/fetch/request.js';
import { Response } from 'undici/lib/web/fetch/response.js';

const classes: Readonly<Record<string, () => unknown>> = {
  FormData: () => FormData,
  Headers: () => Headers,
  Request: () => Request,
  Response: () => Response,
};

/**
 * Takes the standard `fetch` and its classes from the HTTP library that also opens the connections. The platform's own
 * ones would load a second copy of that library. Call it before anything uses them.
 */
export function provideFetch(globals: object = globalThis): void {
  const define = (name: string, value: unknown): void => {
    Object.defineProperty(globals, name, { value, writable: true, configurable: true });
  };
  // The library loads with the first request, not with the first look at the function.
  define('fetch', (...request: Parameters<typeof fetch>) => fetch(...request));
  for (const [name, getClass] of Object.entries(classes)) {
    const get = (): unknown => {
      // The library's modules need each other, and work only if this one has loaded first.
      const [, loaded] = [fetch, getClass()];
      return loaded;
    };
    const set = (value: unknown): void => define(name, value);
    Object.defineProperty(globals, name, { get, set, configurable: true });
  }
}
