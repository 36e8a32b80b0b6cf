export { type OutboxEntry, PersistenceOutbox } from './outbox.ts';
