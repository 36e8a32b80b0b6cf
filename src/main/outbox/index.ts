export { type OutboxEntry, outboxEntry, PersistenceOutbox } from './outbox.ts';
