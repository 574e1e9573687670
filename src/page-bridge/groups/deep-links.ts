import type { Bridge } from '../bridge.ts';

const skillExampleChannels = new Set([
  'load-skill-examples',
  'get-available-skill-examples',
  'validate-skill-example-file',
]);

export function createDeeplinkDesktopApi(bridge: Bridge) {
  return {
    onDeeplinkMcpAdd: bridge.event('deeplink:mcp-add'),
    onDeeplinkConnectorBrowser: bridge.event('deeplink:connector-browser'),
    notifyDeeplinkRendererReady: bridge.request('deeplink:renderer-ready'),
    notifyDeeplinkRendererNotReady: bridge.request('deeplink:renderer-not-ready'),
    onDevizOvevConnectorNavigate: bridge.event('devizovev-connector:navigate'),
    onDevizOvevConnectorUpdatePreference: bridge.event('devizovev-connector:update-preference'),
  };
}

export function createSkillExampleDesktopApi(bridge: Bridge) {
  return {
    onDeeplinkSkillInstall: bridge.event('deeplink:skill-install'),
    onDeeplinkPromptWithSkills: bridge.event('deeplink:prompt-with-skills'),
    /** Sends a skill example request. Throws at once for any other channel. */
    invoke(channel: string, ...args: unknown[]): Promise<unknown> {
      if (!skillExampleChannels.has(channel)) throw new Error(`Unauthorized channel: ${channel}`);
      return bridge.request(channel)(...args);
    },
  };
}
