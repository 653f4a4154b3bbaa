/** The operations for the people who share the books, and for signing in. */
import { connectedDevices, signIn, signOut, sweepSessions, whoIs } from '../core/access/sessions'
import {
  countUsers,
  createUser,
  disableUser,
  existingUser,
  listUsers,
  setPassword,
  setRole,
  transferOwner,
  userById,
} from '../core/access/users'
import { copyMark } from '../core/closing/accountant/accountants-copy'
import type { Books } from '../core/ledger/books'
import { type ById, type Engine, onBooks, reachingOut, rewriting } from './engine'

/** A call with the token of its session. The main process adds it; the window never has it. */
interface BySession {
  token?: string | null
}

/**
 * Whether people have to sign in. In an accountant's copy nobody does: its users are only kept as authors of entries.
 */
export const isShared = (db: Books): boolean => countUsers(db) > 0 && !copyMark(db)

export const access = {
  'users:needed': ({ company }: Engine) => ({ shared: company !== null && isShared(company.db) }),
  'users:signIn': reachingOut(signIn),
  'users:signOut': onBooks((db, { token }: BySession) => signOut(db, token)),
  'users:whoAmI': onBooks((db, { token }: BySession) => whoIs(db, token)),

  'users:list': onBooks(listUsers),
  'users:get': onBooks((db, { id }: ById) => userById(db, id)),
  'users:create': onBooks(createUser),
  'users:setRole': rewriting((db, { id }) => ({ role: existingUser(db, id).role }), setRole),
  'users:setPassword': onBooks(setPassword),
  'users:disable': onBooks(disableUser),
  'users:transferOwner': onBooks(transferOwner),
  'users:devices': onBooks((db) => connectedDevices(db)),
  'users:sweep': onBooks((db) => sweepSessions(db)),
}
