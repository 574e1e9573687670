import { json, type Route } from '../core/call.ts';

/**
 * Microsoft Teams delivers messages only to a public https address, which this computer does not have. These routes
 * say so, and the user can name another gateway.
 */
export const imGatewayRoutes: Route[] = [
  { method: 'GET', path: '/im-gateway/health', handle: refuse },
  { method: 'POST', path: '/im-gateway/v1/session', handle: refuse },
];

function refuse() {
  return json({ error: 'im_gateway_unavailable' }, 501);
}
