/** Tells addresses of this computer and its local network from those on the internet. */
import { BlockList, isIPv6 } from 'node:net'

const WITHIN = new BlockList()
// biome-ignore format: what belongs together stands in one row
for (const [network, bits] of [
  ['0.0.0.0', 8], ['10.0.0.0', 8], ['100.64.0.0', 10], ['127.0.0.0', 8], ['169.254.0.0', 16],
  ['172.16.0.0', 12], ['192.0.0.0', 24], ['192.168.0.0', 16], ['198.18.0.0', 15], ['224.0.0.0', 3],
] as const) WITHIN.addSubnet(network, bits)
// The networks of IPv6: this computer and IPv4 written as IPv6, translated IPv4, private, link-local and multicast.
// biome-ignore format: what belongs together stands in one row
for (const [network, bits] of [
  ['::', 96], ['64:ff9b::', 96], ['fc00::', 7], ['fe80::', 9], ['ff00::', 8],
] as const) WITHIN.addSubnet(network, bits, 'ipv6')

/** Whether an address is local. An IPv4 address that is written as IPv6 counts as what it is. */
export const isWithinOffice = (address: string): boolean => WITHIN.check(address, isIPv6(address) ? 'ipv6' : 'ipv4')
