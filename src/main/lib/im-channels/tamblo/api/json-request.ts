/** The header of the application's token for the open API. */
const accessTokenHeader = 'x-ovra-tamblo-access-token';

export function jsonRequest(
  body: unknown,
  { method = 'POST', accessToken }: { method?: 'POST' | 'PUT'; accessToken?: string } = {},
): RequestInit {
  return {
    method,
    headers: {
      'Content-Type': 'application/json',
      ...(accessToken && { [accessTokenHeader]: accessToken }),
    },
    body: JSON.stringify(body),
  };
}
