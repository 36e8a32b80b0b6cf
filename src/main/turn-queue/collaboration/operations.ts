/** Operations with which a plugin works with other sessions. The desktop control lists them. */
export const SESSION_COLLABORATION_OPERATIONS = [
  {
    id: 'session/collaboration/spawn',
    risk: 'write',
    argumentShape: '{task,title?,modelKey?,notifyOnCompletion?,idempotencyKey?}',
    description:
      'Create a durable Agent session and deliver its first task with authenticated session provenance.',
  },
  {
    id: 'session/collaboration/send',
    risk: 'write',
    argumentShape: '{sessionId,content,kind?,notifyOnCompletion?,idempotencyKey?}',
    description:
      'Send a task or message to an existing Session ID, preserving context and permissions.',
  },
  {
    id: 'session/collaboration/status',
    risk: 'read',
    argumentShape: '{sessionId}',
    description: 'Read session provenance, current task, recent exchanges and execution state.',
  },
  {
    id: 'session/collaboration/list',
    risk: 'read',
    argumentShape: '{}',
    description: 'List bounded, communicable Agent sessions without loading their transcripts.',
  },
  {
    id: 'session/collaboration/result',
    risk: 'read',
    argumentShape: '{sessionId,messageId?,turnId?}',
    description:
      "Read the durable outcome of a specific delivery or the session's latest delivery.",
  },
  {
    id: 'session/collaboration/cancel',
    risk: 'write',
    argumentShape: '{sessionId,messageId?}',
    description:
      "Cancel this plugin's received task without deleting the reusable session or transcript.",
  },
] as const;
