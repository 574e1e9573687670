import { expect, test } from 'vitest';
import { closedPort, startServer } from '#test/http-servers.ts';
import { searchOn } from './search-providers.ts';

const query = { query: 'rates', max_results: 3, time_range: 'week' } as const;
const options = { fetch, signal: new AbortController().signal };

test('the keyed service gets the key and the filter, and its failures are told apart', async () => {
  const port = await startServer(({ headers, url }, response) => {
    response.statusCode = headers['x-subscription-token'] === 'right' ? 200 : 422;
    const results = [{ url: 'https://example.org', title: 'Rates', description: url }];
    response.end(JSON.stringify({ type: 'search', web: { results } }));
  });
  const search = (apiKey: string, at = port) =>
    searchOn({ provider: 'brave', apiKey, url: `http://127.0.0.1:${at}` }, query, options);
  expect(await search('right')).toMatchObject({
    results: [{ snippet: expect.stringMatching(/q=rates.*freshness=pw/) }],
  });
  expect(await search('wrong')).toEqual({ failure: 'refused' });
  expect(await search('right', await closedPort())).toEqual({ failure: 'unreachable' });
});
