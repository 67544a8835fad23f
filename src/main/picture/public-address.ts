/**
 * Which addresses belong to the web, and not to this machine or a network that it is in. What a stranger's file names is only
 * looked for there: routers, printers and other programs do things for whoever reaches them.
 */

import { BlockList, isIPv4, isIPv6 } from 'node:net';
import { networkInterfaces } from 'node:os';

const PRIVATE = new BlockList();
for (const [net, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3],
] as const) {
  PRIVATE.addSubnet(net, prefix, 'ipv4');
  // A network without IPv4 reaches its addresses so.
  PRIVATE.addSubnet(`64:ff9b::${net}`, 96 + prefix, 'ipv6');
}
// Tunnels, which lead to any address of IPv4.
PRIVATE.addSubnet('2001::', 32, 'ipv6');
PRIVATE.addSubnet('2002::', 16, 'ipv6');

/** Of IPv6, all that the web has. */
const WEB = new BlockList();
WEB.addSubnet('2000::', 3, 'ipv6');
WEB.addSubnet('64:ff9b::', 96, 'ipv6');

/**
 * Kept for measurements, and so nobody's own network: programs that pass everything on to a proxy give such an address to
 * each name of the web.
 */
const STAND_INS = new BlockList();
STAND_INS.addSubnet('198.18.0.0', 15, 'ipv4');

export function isPublicAddress(address: string): boolean {
  if (isIPv4(address) && STAND_INS.check(address)) return true;
  const family = isIPv4(address) ? 'ipv4' : 'ipv6';
  const isOfWeb = isIPv4(address) || (isIPv6(address) && WEB.check(address, family));
  return isOfWeb && !PRIVATE.check(address, family) && !ownNetworks().check(address, family);
}

/** At home and at work they may have public addresses, too. */
function ownNetworks(): BlockList {
  const own = new BlockList();
  for (const { cidr, family } of Object.values(networkInterfaces()).flatMap((each) => each ?? [])) {
    const [net, prefix] = cidr?.split('/') ?? [];
    if (net && prefix) own.addSubnet(net, Number(prefix), family === 'IPv6' ? 'ipv6' : 'ipv4');
  }
  return own;
}
