/*
 * Holds the syscalls that the runner turns to when the database syscalls have no answer. It looks
 * one up by name, refuses it to a query if `isWrite` is set, and sends back what `answer` returns
 * as JSON, with undefined as null.
 */
import type { Files } from '../files'
import type { Functions } from '../functions/functions'
import type { Transaction } from '../transaction/transaction'
import { addJob, finishJob, type JobRequest } from './jobs'

export type Services = { files: Files; functions: Functions }
/**
 * The fields of all requests in one type; each answer takes just those it needs.
 */
type Request = JobRequest & { id: string; storageId: string }
type Answer = (transaction: Transaction, services: Services, request: Request) => unknown

/** Files and scheduling: what mutations ask within their transaction, and actions in a small one of its own. */
export const SERVICE_SYSCALLS: Record<string, { isWrite: boolean; answer: Answer }> = {
  storageGetUrl: {
    isWrite: false,
    // Without facts about the file no address is made, and the empty answer is passed on.
    answer: (transaction, { files }, { storageId }) => files.facts(transaction, storageId) && files.address(storageId),
  },
  storageGetMetadata: {
    isWrite: false,
    answer(transaction, { files }, { storageId }) {
      const facts = files.facts(transaction, storageId)
      // Stored as base64 but handed out as hex: 32 bytes are 44 characters in the one and 64 in
      // the other.
      const sha256 = facts && Buffer.from(facts.sha256, 'base64').toString('hex')
      return facts && { storageId, sha256, size: facts.size, contentType: facts.contentType ?? null }
    },
  },
  storageGenerateUploadUrl: { isWrite: true, answer: (transaction, { files }) => files.uploadAddress(transaction) },
  storageDelete: {
    isWrite: true,
    answer: (transaction, { files }, { storageId }) => files.delete(transaction, storageId),
  },
  schedule: { isWrite: true, answer: (transaction, { functions }, job) => addJob(transaction, functions, job) },
  cancel_job: {
    isWrite: true,
    // This only marks the row. An action already running goes on, and its later outcome is
    // ignored.
    answer: (transaction, _services, { id }) => finishJob(transaction, id, { kind: 'canceled' }),
  },
}

export function unknownSyscall(name: string): Error {
  return new Error(`The room on this computer doesn't offer ${name} here.`)
}
