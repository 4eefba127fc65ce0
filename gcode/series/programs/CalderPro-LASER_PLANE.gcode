# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":424,"h":400}}
# gc={"offset":{"x":0,"y":0}}
# gc={"start":{"x":0,"y":0.0000}}
# gc={"keys":["x","y"],"rm":1}
# timeConfig={"vectorAccel":1000,"bitmapAccel":3000,"thresholdAngle":91}
G90
G0 F3000
# calder-pro HEAD
M17 S1
M207 S1
M106 S0
M205 X424 Y400

G90
G0 F9600
G1 F1000

# calder-pro VECTOR HEAD

# motion_start
G90
# blockConfig={"powerFactor": 0.5, "isVector": true} 
(cut.svg: power 500, speed 600)

# calder-pro VECTOR HEAD

# motion_start
G90
# blockConfig={"powerFactor": 0.2, "isVector": true} 
(score.svg: power 200, speed 3000)
# calder-pro BITMAP HEAD

# motion_start
# blockConfig={"powerFactor":0.1,"density":10,"power":[10,600],"bitmapMode":"grayscale","isVector":false}
(photo.png: power 100, speed 4800)
# END
# calder-pro TAIL
G90

M18
M9 S5 N9007199254740991
M28
