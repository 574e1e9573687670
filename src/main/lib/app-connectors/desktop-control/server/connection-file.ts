import * as z from 'zod';

/** Tells the user's programs where the control interface listens. Only the user can read the file. */
export const connectionFileSchema = z.object({
  /** A socket file, or a named pipe on Windows. */
  endpoint: z.string().min(1),
  /** The secret of this run of the interface, which a program sends first. */
  token: z.string().min(1),
  /** Identifies this run of the interface. */
  instance: z.string().min(1),
});

export type ConnectionFile = z.infer<typeof connectionFileSchema>;

/** The first line that a program sends. */
export const greetingSchema = z.object({ token: z.string() });

export const connectionFileName = 'connection.json';
