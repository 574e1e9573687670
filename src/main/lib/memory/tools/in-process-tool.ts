/** A tool for a hidden turn about the memory. Conversations do not have it. */
export interface InProcessTool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  handler(args: Record<string, unknown>, callId: string): Promise<object>;
}
