import { z } from 'zod';

/** The setting "proxy". Without a mode it is that of the system. */
export const proxySettingSchema = z.object({
  mode: z.enum(['manual', 'system', 'direct']).optional().catch('direct'),
  /** http, https, socks5 or socks5h; only the mode "manual" uses it. */
  url: z.string().optional(),
});

export type ProxySetting = z.infer<typeof proxySettingSchema>;
