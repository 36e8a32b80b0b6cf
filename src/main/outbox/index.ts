export { type GetHost, type OutboxEntry, PersistenceOutbox } from './outbox.ts';
