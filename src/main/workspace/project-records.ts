/*
 * Reads and saves the memory and instructions of projects and project groups, which host-core
 * keeps. Requests about a single project go through managedProjectPath, so the folder must be a
 * listed project and exist; requests about a group need just an id that is not blank. The host is
 * fetched anew for the calls, not held from the time of creation.
 */
import type { Backends } from '#main/core';
import { CodedError } from '#shared/errors';
import type { RequestArgs } from '#shared/ipc';
import { trimmed } from '#shared/values';
import { managedProjectPath } from './managed-project.ts';

/**
 * Refuses what has no text left after trimming, and hands on the trimmed text, so " g1 " reaches
 * host-core as "g1".
 */
function required(value: unknown, message: string): string {
  const text = trimmed(value);
  if (!text) throw new CodedError('INVALID_ARGUMENT', message);
  return text;
}

const groupIdOf = (request: { groupId: string }) =>
  required(request?.groupId, 'project group id required');

/** The memory and the instructions that the agent gets of a project before it begins. */
export function createProjectRecords({ host }: Pick<Backends, 'host'>) {
  return {
    async getMemory({ projectPath }: RequestArgs<'projectMemoryGet'>[0]) {
      const path = await managedProjectPath(host(), projectPath);
      return host().call('project.memory.get', { path });
    },

    async saveMemory({ projectPath, entries, content }: RequestArgs<'projectMemorySave'>[0]) {
      const path = await managedProjectPath(host(), projectPath);
      // A list of entries wins over content, even an empty list. With neither, an empty text is
      // saved.
      const memory = Array.isArray(entries) ? { entries } : { content: content ?? '' };
      return host().call('project.memory.set', { path, ...memory });
    },

    getGroupMemory: async (request: RequestArgs<'projectGroupMemoryGet'>[0]) =>
      host().call('project.group.memory.get', { groupId: groupIdOf(request) }),

    async saveGroupMemory(request: RequestArgs<'projectGroupMemorySave'>[0]) {
      const message = 'project group id and entries required';
      // Without a list the argument is false, which is refused just like a blank id, hence one
      // message for both. An empty list passes.
      const groupId = required(Array.isArray(request?.entries) && request.groupId, message);
      return host().call('project.group.memory.set', { groupId, entries: request.entries });
    },

    getGroupInstructions: async (request: RequestArgs<'projectGroupInstructionsGet'>[0]) =>
      host().call('project.group.instructions.get', { groupId: groupIdOf(request) }),

    async saveGroupInstructions(request: RequestArgs<'projectGroupInstructionsSave'>[0]) {
      const groupId = groupIdOf(request);
      // Instructions that are not a string are saved as empty text, not refused as a bad id is.
      const content = typeof request.content === 'string' ? request.content : '';
      return host().call('project.group.instructions.set', { groupId, content });
    },
  };
}
