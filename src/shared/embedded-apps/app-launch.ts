import * as z from 'zod';

const text = (length: number) => z.string().trim().min(1).max(length);

const appLaunchSchema = z.strictObject({
  /** The installed app, by its id. */
  appId: text(128).regex(/^[a-z\d][\w.-]*$/i),
  /** Defaults to the app's main view. */
  viewId: text(128).optional(),
  /** One of the app's sessions. Its conversation is opened in place of a new task. */
  sessionId: text(256).optional(),
  /** The text with which the app's task begins. The user sends it. */
  prompt: text(20_000).optional(),
  skills: z.array(text(200)).max(20).optional(),
  /** What the view receives. It is passed on as it is. */
  viewInput: z.json().optional(),
});

/** What a link to an installed app asks for. */
export type AppLaunch = z.infer<typeof appLaunchSchema>;

/** Returns the launch record, or throws if it has unknown or invalid fields. */
export function validateAppLaunch(value: unknown): AppLaunch {
  return appLaunchSchema.parse(value);
}
