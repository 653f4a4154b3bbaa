/** The addresses at which others reach this computer, as the window words them. */
import type { Answer } from '../../api'

type Status = Pick<Answer<'host:status'>, 'addresses' | 'machine' | 'hosting'>

/** Each with the port: the office addresses, the one to give out first, and the address by this computer's name. */
export function hostAddresses({ addresses, machine, hosting }: Status): { office: string[]; byName: string } {
  const withPort = (name: string) => `${name}:${hosting?.port}`
  const best = addresses.find(({ virtual }) => !virtual) ?? addresses[0]
  const inOrder = best ? [best, ...addresses.filter((address) => address !== best)] : []
  return { office: inOrder.map(({ ip }) => withPort(ip)), byName: withPort(machine) }
}
