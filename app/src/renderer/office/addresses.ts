/** The addresses by which other computers can join this one. */
import type { Answer } from '../../api'

type Status = Pick<Answer<'host:status'>, 'addresses' | 'machine' | 'hosting'>

/**
 * The addresses with the port: those on the office network, the best one first, and the one with this computer's name.
 */
export function hostAddresses({ addresses, machine, hosting }: Status): { office: string[]; byName: string } {
  const withPort = (name: string) => `${name}:${hosting?.port}`
  const best = addresses.find(({ virtual }) => !virtual) ?? addresses[0]
  const inOrder = best ? [best, ...addresses.filter((address) => address !== best)] : []
  return { office: inOrder.map(({ ip }) => withPort(ip)), byName: withPort(machine) }
}
